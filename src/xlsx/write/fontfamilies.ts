/** The family number Excel writes beside a font that is given by name. */

const FACES: readonly (readonly [family: number, faces: readonly string[]])[] = [
  [
    1,
    [
      'Aptos Serif',
      'Cambria',
      'Times New Roman',
      'Georgia',
      'Constantia',
      'Garamond',
      'Book Antiqua',
      'Palatino Linotype',
      'Rockwell',
      'Century',
      'Bookman Old Style',
    ],
  ],
  [
    2,
    [
      'Aptos Narrow',
      'Aptos',
      'Aptos Display',
      'Calibri',
      'Calibri Light',
      'Arial',
      'Arial Black',
      'Arial Narrow',
      'Verdana',
      'Tahoma',
      'Trebuchet MS',
      'Segoe UI',
      'Candara',
      'Corbel',
      'Century Gothic',
      'Impact',
      'Franklin Gothic Medium',
      'Bahnschrift',
      'Gill Sans MT',
    ],
  ],
  [3, ['Aptos Mono', 'Courier New', 'Consolas', 'Lucida Console']],
  [4, ['Comic Sans MS']],
];

/** Face, by its exact name, to its family: 1 roman, 2 swiss, 3 modern, 4 script. */
const FAMILIES: ReadonlyMap<string, number> = new Map(
  FACES.flatMap(([family, faces]) => faces.map(face => [face, family] as const)),
);

/** A face's family, or null for a face the table lacks: its font then keeps the family it had. */
export function familyOf(face: string): number | null {
  return FAMILIES.get(face) ?? null;
}
