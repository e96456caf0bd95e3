/**
 * Where an element ends. The tag scanner gives start tags; a writer that replaces or steps over a whole element needs
 * the end tag that belongs to it, also where an element of the same name stands inside it or in a comment.
 */

import { findTag, readTag } from '../read/tags.ts';
import type { TagRecord } from '../read/types.ts';

/** An element's end tag; both positions are the start tag's end for an element that closes on itself. */
type Close = { readonly at: number; readonly end: number };

/** The end tag that belongs to a start tag, or null when the element is never closed. */
export function closeOf(text: string, tag: TagRecord): Close | null {
  if (tag.empty) return { at: tag.end, end: tag.end };
  const close = `</${tag.name}`;
  const open = `<${tag.name}`;
  const first = nextNamed(text, close, tag.end);
  if (first < 0) return null;
  const inside = text.slice(tag.end, first);
  if (!inside.includes(open) && !inside.includes('<!')) return closeAt(text, first);

  let depth = 1;
  let i = text.indexOf('<', tag.end);
  while (i >= 0) {
    let next = i + 1;
    if (text.startsWith('<!--', i)) next = past(text, '-->', i + 4);
    else if (text.startsWith('<![CDATA[', i)) next = past(text, ']]>', i + 9);
    else if (named(text, close, i)) {
      depth--;
      if (depth === 0) return closeAt(text, i);
    } else if (named(text, open, i)) {
      const inner = readTag(text, i);
      if (inner !== null) {
        if (!inner.empty) depth++;
        next = inner.end;
      }
    }
    i = text.indexOf('<', next);
  }
  return null;
}

/** The position just past an element; the end of the text for one that is never closed. */
export function endOf(text: string, tag: TagRecord): number {
  return closeOf(text, tag)?.end ?? text.length;
}

/** The text between an element's tags; "" for one that closes on itself. */
export function innerOf(text: string, tag: TagRecord): string {
  return text.slice(tag.end, closeOf(text, tag)?.at ?? text.length);
}

/** A sheet's cell table: its start tag, and the end tag that is the first after it, since cells hold no other. */
type CellTable = { readonly tag: TagRecord; readonly close: Close };

/**
 * Finds the cell table. `from` may name a place known to lie inside it (the end of the last row), which saves walking
 * over its rows again.
 */
export function cellTableOf(text: string, from = 0): CellTable | null {
  const tag = findTag(text, 'sheetData');
  if (!tag) return null;
  if (tag.empty) return { tag, close: { at: tag.end, end: tag.end } };
  const at = nextNamed(text, `</${tag.name}`, Math.max(from, tag.end));
  return { tag, close: at < 0 ? { at: text.length, end: text.length } : closeAt(text, at) };
}

function nextNamed(text: string, tag: string, from: number): number {
  let i = text.indexOf(tag, from);
  while (i >= 0 && !named(text, tag, i)) i = text.indexOf(tag, i + 1);
  return i;
}

/** Whether this very tag, and not one with a longer name, stands at `at`. */
function named(text: string, tag: string, at: number): boolean {
  if (!text.startsWith(tag, at)) return false;
  const next = text[at + tag.length];
  return next === '>' || next === '/' || next === ' ' || next === '\t' || next === '\r' || next === '\n';
}

function closeAt(text: string, at: number): Close {
  return { at, end: past(text, '>', at) };
}

function past(text: string, what: string, from: number): number {
  const at = text.indexOf(what, from);
  return at < 0 ? text.length : at + what.length;
}
