/** The old indexed colours: what "[Color5]" in a format code and `indexed="12"` in a stylesheet mean. */

/** Entries 0 to 7, which 8 to 15 repeat. */
const PLAIN: readonly string[] = ['000000', 'FFFFFF', 'FF0000', '00FF00', '0000FF', 'FFFF00', 'FF00FF', '00FFFF'];

/** The 56 colours a person could once choose: "[Color1]" is the first. */
export const PALETTE_56: readonly string[] = [
  ...PLAIN,
  ...`800000 008000 000080 808000 800080 008080 C0C0C0 808080
      9999FF 993366 FFFFCC CCFFFF 660066 FF8080 0066CC CCCCFF
      000080 FF00FF FFFF00 00FFFF 800080 800000 008080 0000FF
      00CCFF CCFFFF CCFFCC FFFF99 99CCFF FF99CC CC99FF FFCC99
      3366FF 33CCCC 99CC00 FFCC00 FF9900 FF6600 666699 969696
      003366 339966 003300 333300 993300 993366 333399 333333`.split(/\s+/),
];

/** The whole default palette, entries 0 to 63, as six hexadecimal digits (ECMA-376 Part 1, 18.8.27). */
export const INDEXED: readonly string[] = [...PLAIN, ...PALETTE_56];
