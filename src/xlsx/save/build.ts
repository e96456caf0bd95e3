/** The new file: the opened package with the changed parts in their places, and every other part's bytes as they arrived. */
import { OpcPackage } from '../../hearthkit/package.ts';
import type { PackageView, PartsMap } from '../read/types.ts';

/**
 * `opened` is the package that was opened from `original`, where the caller has it: its contents were checked then and
 * are not inflated again. A quick file is only to be looked at: less time goes on making it small.
 */
export function buildFile(
  original: Uint8Array,
  changed: PartsMap | null,
  opened?: PackageView,
  quick = false,
): Uint8Array {
  if (changed === null || changed.size === 0) return original;
  const pkg = OpcPackage.open(original, opened instanceof OpcPackage ? opened : undefined);
  for (const [name, part] of changed) {
    if (part === null) pkg.remove(name);
    else if (pkg.has(name)) pkg.replace(name, part.bytes());
    else pkg.add(name, part.bytes());
  }
  return pkg.toBuffer({ quick });
}
