/**
 * What the page remembers between runs, in its own storage. All of it is convenience: where the storage fails it is empty,
 * and what is put there lasts for the run.
 */
const values = new Map<string, string>();

export function remembered(key: string): string {
  try {
    return values.get(key) ?? localStorage.getItem(key) ?? '';
  } catch {
    return '';
  }
}

export function remember(key: string, value: string): void {
  values.set(key, value);
  try {
    localStorage.setItem(key, value);
  } catch {
    // It lasts for this run.
  }
}
