/**
 * The large pictures of the open workbook, which a page loads as it does the program's own files. A picture's name is drawn by
 * chance whenever the page asks for it, and says nothing once the workbook is closed. What it names is read as it is loaded:
 * nothing of it is kept here.
 */
import { randomUUID } from 'node:crypto';
import type { PageFile } from '../../desktop/types.ts';

/** Answers the address of a picture, for the page. */
export type OfferPicture = (read: () => PageFile | null) => string;

export type Pictures = {
  /** `owner` is the workbook that it belongs to. */
  readonly offer: (owner: object, read: () => PageFile | null) => string;
  /** The picture at the path of an address; null for any other. */
  readonly at: (path: string) => PageFile | null;
};

export function createPictures(isOpen: (owner: object) => boolean): Pictures {
  const offered = new Map<string, { readonly owner: object; readonly read: () => PageFile | null }>();
  return {
    offer(owner, read) {
      for (const [path, one] of offered) if (!isOpen(one.owner)) offered.delete(path);
      const path = `/picture/${randomUUID()}`;
      offered.set(path, { owner, read });
      return path;
    },
    at(path) {
      const found = offered.get(path);
      return found !== undefined && isOpen(found.owner) ? found.read() : null;
    },
  };
}
