/**
 * Fetches and links the parts of the built client. Browsers keep compiled code only of classic scripts, not of a page's
 * modules, so the parts are classic scripts in Rollup's format "system". This runs in the page, ahead of all else.
 */
type Exports = Record<string, unknown>;
type Reader = (exports: Exports) => void;

interface Part {
  exports: Exports;
  /** How the parts that import it take over its values, which may change later. */
  readers: Reader[];
}
type Publish = (names: string | Exports, value?: unknown) => unknown;
type Declare = (
  publish: Publish,
  context: { import(path: string): Promise<Exports>; meta: { url: string } },
) => { setters?: (Reader | null)[]; execute(): void };

/** By address; a promise until the part has run. */
const parts = new Map<string, Part | Promise<Part>>();

function load(address: string): Part | Promise<Part> {
  const known = parts.get(address);
  if (known) return known;
  const fetched = new Promise<Part>((resolve, reject) => {
    const fail = () => reject(new Error(`${address} could not be loaded`));
    const script = document.createElement('script');
    script.onerror = fail;
    script.onload = () => {
      const registered = parts.get(address)!;
      if (registered === fetched) fail();
      else resolve(registered);
    };
    script.fetchPriority = 'high';
    script.src = address;
    document.head.append(script);
  });
  parts.set(address, fetched);
  // Whoever needs it next fetches it again.
  fetched.catch(() => parts.delete(address));
  return fetched;
}

function register(paths: string[], declare: Declare): void {
  const { src } = document.currentScript as HTMLScriptElement;
  const addressOf = (path: string) => new URL(path, src).href;
  const run = (needed: Part[]): Part => {
    const part: Part = { exports: {}, readers: [] };
    const publish: Publish = (names, value) => {
      Object.assign(part.exports, typeof names === 'string' ? { [names]: value } : names);
      for (const read of part.readers) read(part.exports);
      return value;
    };
    const { setters, execute } = declare(publish, {
      import: async (path) => (await load(addressOf(path))).exports,
      meta: { url: src },
    });
    setters?.forEach((read, at) => {
      if (!read) return;
      needed[at].readers.push(read);
      read(needed[at].exports);
    });
    execute();
    parts.set(src, part);
    return part;
  };
  const needed = paths.map((path) => load(addressOf(path)));
  // At once where possible: the browser keeps the compiled code of what runs before the script ends.
  if (needed.every((part) => 'exports' in part)) run(needed);
  else parts.set(src, Promise.all(needed).then(run));
}

Object.assign(window, { System: { register } });
