/**
 * How a formula writes a sheet's name. It stands bare only where that is certainly safe: a quoted name reads the same, a bare
 * one that needed quotes breaks the file.
 */

/** Whether a name may stand unquoted before "!". */
export function bareName(name: string): boolean {
  return (
    /^[A-Za-z_][A-Za-z0-9_.]*$/.test(name) &&
    !/^(?:true|false)$/i.test(name) &&
    // It would read as a cell, or as a reference by row and column numbers.
    !/^[a-z]{1,3}\d+$/i.test(name) &&
    !/^(?:r\d*(?:c\d*)?|c\d*)$/i.test(name) &&
    !/^(?:r\d*c\d+|r\d+|c\d+)[a-z0-9_.]/i.test(name)
  );
}

/** A name as a formula writes it before "!". */
export function writtenName(name: string): string {
  return bareName(name) ? name : `'${name.replaceAll("'", "''")}'`;
}

/** The prefix for one sheet, or for a run of sheets, which is quoted as one. Without the "!". */
export function writtenPrefix(first: string, last: string | null = null): string {
  if (last === null) return writtenName(first);
  const run = `${first}:${last}`;
  return bareName(first) && bareName(last) ? run : `'${run.replaceAll("'", "''")}'`;
}
