/** What XML cannot carry, as the text of a pattern. */
export const UNWRITABLE =
  '[\\u0000-\\u0008\\u000b\\u000c\\u000e-\\u001f\\ufffe\\uffff]|[\\ud800-\\udbff](?![\\udc00-\\udfff])|(?<![\\ud800-\\udbff])[\\udc00-\\udfff]';

const ANY = new RegExp(UNWRITABLE);

/** Whether a part's markup can hold a text as it is. Only words have a spelling for the other characters. */
export const fitsMarkup = (text: string): boolean => !ANY.test(text);
