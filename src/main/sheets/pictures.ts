/**
 * The large pictures of the open workbook, which a page loads as it does the program's own files. A picture's name is drawn
 * by chance when the page first asks for it, and says nothing once the workbook is closed. What it names is read as it is
 * loaded, out of the workbook as it was when the page last asked: no earlier state of it is held.
 */
import { randomUUID } from 'node:crypto';
import type { PageFile } from '../../desktop/types.ts';

/** Answers the address of a picture, for the page. `mark` is the same for the very same picture, and for no other. */
export type OfferPicture = (mark: string, read: () => PageFile | null) => string;

export type Pictures = {
  /** `owner` is the workbook that it belongs to. */
  readonly offer: (owner: object, ...picture: Parameters<OfferPicture>) => string;
  /** The picture at the path of an address; null for any other. */
  readonly at: (path: string) => PageFile | null;
};

type Offered = { readonly owner: object; readonly mark: string; readonly read: () => PageFile | null };

export function createPictures(isOpen: (owner: object) => boolean): Pictures {
  const offered = new Map<string, Offered>();
  return {
    offer(owner, mark, read) {
      for (const [path, one] of offered) if (!isOpen(one.owner)) offered.delete(path);
      const known = [...offered].find(([, one]) => one.owner === owner && one.mark === mark);
      const path = known?.[0] ?? `/picture/${randomUUID()}`;
      offered.set(path, { owner, mark, read });
      return path;
    },
    at(path) {
      const found = offered.get(path);
      return found !== undefined && isOpen(found.owner) ? found.read() : null;
    },
  };
}
