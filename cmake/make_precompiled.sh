#!/bin/sh
# Runs a compiler that makes a precompiled header without the former one in its place: the compiler
# cache would take that for the content of the headers, and answer with it.
case "$*" in
  *"-x c++-header "*)
    header=${*##* -o }
    header=${header%% *}
    rm -f "$header" "$header.sum"
    ;;
esac
exec "$@"
