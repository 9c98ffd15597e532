/** Stores a text; false when the store is full. What it does not take lives on in memory and must not stop the client. */
export function keepIn(store: Storage, name: string, text: string): boolean {
  try {
    store.setItem(name, text);
    return true;
  } catch (error) {
    console.warn(`[LS] Failed to store ${name}`, error);
    return false;
  }
}
