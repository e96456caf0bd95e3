const UNWRITABLE = /[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]/;

/** Whether a part's markup can hold a text as it is. Only a cell's own text has escapes for the other characters. */
export const fitsMarkup = (text: string): boolean => !UNWRITABLE.test(text) && text.isWellFormed();

const EACH_UNWRITABLE = /[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff\p{Cs}]/gu;

/** A text without what markup cannot hold. An attribute has no way to spell it: one such character spoils the whole part. */
export const writable = (text: string): string => text.replace(EACH_UNWRITABLE, '');
