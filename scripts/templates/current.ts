/** Whether the templates that were made are those of the sources as they stand. Asked at every start, so it loads nothing. */
import { existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';

const ROOT = join(import.meta.dirname, '..', '..');
export const TEMPLATES = join(ROOT, 'build', 'templates');

/** What they are made with besides the generator: what would change an answer or a part. */
const SOURCES = [
  ...['scripts/templates', 'scripts/templates/kinds'],
  ...['calc', 'files', 'formula', 'formula/functions'].map(name => `src/xlsx/${name}`),
];

function newestSource(): number {
  const paths = SOURCES.map(name => join(ROOT, name)).flatMap(folder => [
    folder,
    ...readdirSync(folder).map(name => join(folder, name)),
  ]);
  return Math.max(...paths.map(path => statSync(path).mtimeMs));
}

export function areCurrent(): boolean {
  const catalogue = join(TEMPLATES, 'catalogue.json');
  return existsSync(catalogue) && statSync(catalogue).mtimeMs > newestSource();
}

/** Makes them when their sources changed since the last time. */
export async function prepareTemplates(): Promise<void> {
  if (areCurrent()) return;
  const { makeTemplates } = await import('./index.ts');
  await makeTemplates();
}
