/** A text with its places, written `{{name}}`, filled in one pass: words put in are never read as places. */
export const filled = (template: string, values: Readonly<Record<string, string>>): string =>
  template.replace(/\{\{(\w+)\}\}/g, (_, name: string) => {
    const value = values[name];
    if (value === undefined) throw new Error(`chartmake: the place ${name} was given nothing`);
    return value;
  });
