/*
 * Writes a patch as a small database whose two tables hold its revision, product code and
 * sequence.
 */
#include "platform/testing/msi.h"

#include <stdexcept>

#include "platform/testing/database.h"
#include "platform/testing/drive_root.h"

namespace fake {

void WritePatch(DriveRoot& drives, std::u16string_view path, const Patch& patch) {
  drives.Write(path, "");
  // The fields are put between the quotes as they are, so none may contain a single quote. An
  // error text becomes an exception.
  const std::string error =
      QueryDatabase(path,
                    "CREATE TABLE SummaryInformation (Id INTEGER, Value TEXT);"
                    "CREATE TABLE MsiPatchSequence (ProductCode TEXT, Sequence TEXT);"
                    "INSERT INTO SummaryInformation VALUES (9,'" +
                        patch.revision + "');INSERT INTO MsiPatchSequence VALUES ('" +
                        patch.productCode + "','" + patch.sequence + "')");
  if (!error.empty()) throw std::runtime_error(error);
}

}  // namespace fake
