/**
 * The macro project read back from the file: it has each module put in here with its code, every other module as it was
 * opened, and the very bytes that the standing changes make.
 */
import { readProject } from '../../macro/project.ts';
import { projectNow, projectPart } from '../../rail/features/code.ts';
import { standing } from '../../rail/state.ts';
import type { BookCheck, ReadBack } from '../types.ts';

/**
 * Each check guards the next, so the first one that fails ends the work with one line. With no
 * standing change to code, or no project part, there is nothing to compare and the list is empty.
 */
function problems({ rail, opened, after }: BookCheck): string[] {
  const changes = standing(rail, 'vba');
  const part = projectPart(rail);
  if (changes.length === 0 || part === null) return [];
  if (!after.has(part)) return [`${part} went, and it holds code changed here`];
  const bytes = after.bytes(part);
  // The saved bytes must be exactly those that projectNow gives; where it gives null, a part with
  // any bytes at all fails here. The modules below are therefore read only from bytes that already
  // match, and they test what those bytes say against the opened file and the changes.
  if (Buffer.compare(bytes, projectNow(rail) ?? new Uint8Array()) !== 0) {
    return [`${part} is not the macro project the changes of its code make`];
  }
  const [was, now] = [readProject(opened.bytes(part)), readProject(bytes)];
  if (!was.ok || !now.ok) return [`${part} does not read back as a macro project`];

  // Modules are matched without regard to case, so a change to "sheet1" replaces the code of
  // "Sheet1" instead of adding a second entry that would be missed later.
  const lower = (name: string): string => name.toLowerCase();
  const wanted = new Map(was.modules.map(module => [lower(module.name), module.code]));
  for (const { module } of changes) wanted.set(lower(module.name), module.code);
  const there = new Map(now.modules.map(module => [lower(module.name), module.code]));
  // Line breaks and white space at the end do not count: "a\r\nb\r\n" and "a\nb" are the same
  // code. Code that is null reads as empty, which is why a module's presence is tested apart from
  // its code.
  const plain = (code: string | null | undefined): string => (code ?? '').replace(/\r\n?|\n/g, '\n').trimEnd();
  const wrong = [...wanted].filter(([name, code]) => !there.has(name) || plain(there.get(name)) !== plain(code));
  const extra = [...there.keys()].filter(name => !wanted.has(name));
  return [
    ...wrong.map(([name]) => `${part}: the code of ${name} is not what it should be`),
    ...extra.map(name => `${part}: the module ${name} is there, and nothing put it in`),
  ];
}

export const codeReadBack: ReadBack = {
  kinds: ['vba'],
  claims: ({ rail }) => {
    const part = standing(rail, 'vba').length > 0 ? projectPart(rail) : null;
    return part === null ? null : { changes: [part], raw: [part] };
  },
  parts: problems,
};
