#!/bin/sh
# Writes a class for each interface by which somebody outside the module is called: those that hear
# its events, and the services that it asks for in user interfaces. Each passes the names of its
# operations on. A test that uses them leaves none out, whatever is declared later.
#
# Usage: make_event_listeners.sh OUTPUT SOURCE...
set -eu
output=$1
shift

awk '
  function flush(   token, name, base) {
    while (match(text, /(namespace [a-z_:]+ \{|struct I[A-Za-z0-9]+ : (qon::IObject|qon::IEvents|IEventsSubscription<[A-Za-z0-9]+>) \{|AskAction\(I[A-Za-z0-9]+::iid)/)) {
      token = substr(text, RSTART, RLENGTH)
      text = substr(text, RSTART + RLENGTH)
      split(token, word, /[ (:]+/)
      if (token ~ /^AskAction/) asked[word[2]] = 1
      if (token ~ /^namespace/) {
        space = token
        gsub(/^namespace | \{$/, "", space)
        if (space !~ /^bl/) space = "bl::" space
      }
      if (token !~ /^struct/) continue
      name = word[2]
      base = token
      gsub(/^.* : | \{$/, "", base)
      if (base ~ /Subscription</) {
        gsub(/^.*<|>$/, "", base)
        source[space "::" base] = name
      } else {
        called[++count] = name
        isCalled[name] = base == "qon::IEvents"
        spaces[count] = space
        headers[count] = file
        bodies[count] = substr(text, 1, index(text, "};") - 1)
      }
    }
  }
  function write_operations(name, body,   signature, operation, names) {
    while (match(body, /virtual [^{]*\{/)) {
      signature = substr(body, RSTART + 8, RLENGTH - 9)
      body = substr(body, RSTART + RLENGTH)
      operation = signature
      gsub(/^[^ ]* |\(.*$/, "", operation)
      operation = "\"" name "::" operation "\""
      print "  " signature "override { return Call(" operation "); }"
      names = names (names ? ", " : "") operation
    }
    print "  static std::vector<std::string> Operations() { return {" names "}; }"
  }
  FNR == 1 {
    flush()
    file = FILENAME
    text = ""
  }
  {
    sub(/\/\/.*/, "")
    gsub(/^ +/, "")
    text = text $0 " "
  }
  END {
    flush()
    for (i = 1; i <= count; ++i) {
      if (isCalled[called[i]] || called[i] in asked) order[++last] = i
    }
    print "#pragma once"
    for (j = 1; j <= last; ++j) print "#include \"" headers[order[j]] "\""
    print "#include \"ferrin/src/bl_fe/testing/event_listener.h\""
    for (j = 1; j <= last; ++j) {
      i = order[j]
      from = source[spaces[i] "::" called[i]]
      print "namespace " spaces[i] " {"
      print "struct " called[i] "Listener final : EventListener<" called[i] ", " (from ? from : "void") "> {"
      print "  using EventListener::EventListener;"
      write_operations(called[i], bodies[i])
      print "};"
      print "}"
      all = all (j > 1 ? ", " : "") spaces[i] "::" called[i] "Listener"
    }
    print "namespace bl {"
    print "using EventListeners = std::tuple<" all ">;"
    print "}"
  }' "$@" > "$output.new"
cmp -s "$output.new" "$output" && rm "$output.new" || mv "$output.new" "$output"
