/**
 * The templates that come with the program, as `scripts/templates` made them: a catalogue, and a workbook for each of its
 * kinds in each of its designs. A template is named by both, "invoice--harbour", and only by a name of the catalogue, so
 * that no name is ever a path.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TemplateCatalogue } from '../bridge/types.ts';

export const FOLDER = join(import.meta.dirname, '..', '..', 'build', 'templates');

const NAME = /^([a-z0-9-]{1,60})--([a-z0-9-]{1,30})$/;

type Parts = {
  readonly kind: TemplateCatalogue['kinds'][number];
  readonly design: TemplateCatalogue['designs'][number];
};

export type Templates = ReturnType<typeof openTemplates>;

export function openTemplates(folder: string = FOLDER) {
  let held: TemplateCatalogue | null = null;

  /** Read once. Without one there is no gallery, and a blank workbook can still be made. */
  const catalogue = (): TemplateCatalogue => {
    held ??= readCatalogue(join(folder, 'catalogue.json'));
    return held;
  };

  const partsOf = (name: unknown): Parts | null => {
    const found = NAME.exec(String(name ?? ''));
    const kind = catalogue().kinds.find(({ id }) => id === found?.[1]);
    const design = catalogue().designs.find(({ id }) => id === found?.[2]);
    return kind === undefined || design === undefined ? null : { kind, design };
  };

  return {
    catalogue,
    partsOf,
    isTemplate: (name: unknown): boolean => partsOf(name) !== null,
    /** The name of a template's kind; null for a name that is no template. */
    titleOf: (name: unknown): string | null => partsOf(name)?.kind.name ?? null,
    /** Throws for a name that is no template, before any file is touched, and where its file is missing. */
    bytesOf(name: unknown): Uint8Array {
      const parts = partsOf(name);
      if (parts === null) throw new TypeError(`there is no "${String(name ?? '')}" template to start from`);
      return readFileSync(join(folder, `${parts.kind.id}--${parts.design.id}.xlsx`));
    },
  };
}

function readCatalogue(path: string): TemplateCatalogue {
  let read: Partial<TemplateCatalogue> | null = null;
  try {
    read = JSON.parse(readFileSync(path, 'utf8'));
  } catch {}
  const list = <Name extends keyof TemplateCatalogue>(name: Name): TemplateCatalogue[Name] =>
    Array.isArray(read?.[name]) ? read[name] : ([] as unknown as TemplateCatalogue[Name]);
  return { designs: list('designs'), categories: list('categories'), kinds: list('kinds') };
}
