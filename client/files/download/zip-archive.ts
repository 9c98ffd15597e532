import { makeZip } from 'client-zip';
import type { SaveControls } from './save-list';
import { type ByteStream, observeStream } from './streams';

/** What goes into an archive as one file. */
export interface ZipSource {
  name: string;
  sizeInBytes: number;
  dateModified: Date;
  getStream(signal: AbortSignal): ByteStream | Promise<ByteStream>;
}

/** Windows keeps these for its devices, whatever the extension. */
const DEVICE_NAME = /^(con|prn|aux|nul|com\d|lpt\d)(?= *(\.|$))/i;

/** Names come from other people: every system must take them for plain files, and none for another one's. */
export function memberNames(names: readonly string[]): string[] {
  const taken = new Set<string>();
  return names.map((given) => {
    const safe = given.replace(/[/\\:*?"<>|\p{Cc}]|[. ]+$|^$/gu, '_').replace(DEVICE_NAME, '$&_');
    const [, base, extension = ''] = /^(.+?)(\.[^.]+)?$/s.exec(safe)!;
    let name = safe;
    for (let number = 1; taken.has(name.toLowerCase()); number++) name = `${base} (${number})${extension}`;
    taken.add(name.toLowerCase());
    return name;
  });
}

/**
 * The bytes of a ZIP archive. A source is opened only when its turn has come. With `onIncomplete`, one that fails is
 * reported and the archive goes on; without it the archive fails.
 */
export function zipStream(
  sources: readonly ZipSource[],
  { signal, report }: SaveControls,
  onIncomplete?: (name: string) => void,
): ByteStream {
  const names = memberNames(sources.map(({ name }) => name));
  const total = sources.reduce((sum, { sizeInBytes }) => sum + sizeInBytes, 0);
  let counted = 0;

  function tolerate(name: string, error: unknown): void {
    signal.throwIfAborted();
    console.error(`[ERROR] Failed to get stream for file: ${name}.`, error);
    if (!onIncomplete) throw error;
    onIncomplete(name);
  }

  async function* contentOf(name: string, stream: ByteStream) {
    const reader = observeStream(stream, {
      chunk: ({ length }) => report((counted += length), total),
    }).getReader();
    try {
      for (let read = await reader.read(); !read.done; read = await reader.read()) yield read.value;
    } catch (error) {
      tolerate(name, error);
    } finally {
      reader.cancel().catch(() => undefined);
    }
  }

  async function* members() {
    for (const [index, source] of sources.entries()) {
      const name = names[index];
      const countedAfter = counted + source.sizeInBytes;
      let stream: ByteStream | undefined;
      try {
        signal.throwIfAborted();
        stream = await source.getStream(signal);
      } catch (error) {
        tolerate(name, error);
      }
      if (stream) yield { name, lastModified: source.dateModified, input: contentOf(name, stream) };
      report((counted = countedAfter), total);
    }
  }

  return makeZip(members()) as ByteStream;
}
