/*
 * Bundles four tiny modules into separate "system" files and runs them with the real part loader
 * in a VM context. A fake `document` stands in for the browser: appending a script runs the
 * matching file or reports an error. The test first withholds one part and expects the import to
 * fail, then releases it and opens the screen twice. The modules write to `lines`, which shows the
 * order in which their bodies ran and that none ran twice.
 */
import assert from 'node:assert/strict';
import { it } from 'node:test';
import { createContext, runInContext } from 'node:vm';
import { rollup } from 'rollup';
import { partLoader } from './merge-chunks';

/**
 * `count` changes after `screen` has imported it, so the numbers in the result show that the
 * loader passes later values on.
 */
const SOURCES: Record<string, string> = {
  main: `import { log } from 'shared';
    log('main');
    globalThis.open = () => import('screen').then(({ show }) => show());`,
  screen: `import { count, log, raise } from 'shared';
    import { title } from 'title';
    log('screen');
    export const show = () => (raise(), [title, count, import.meta.url].join(' '));`,
  title: `import { log } from 'shared'; log('title'); export const title = 'Settings';`,
  shared: `export const log = (line) => lines.push(line); export let count = 0; export const raise = () => count++;`,
};

it('runs each part once after what it imports, and asks again for one that failed to come', async () => {
  const sources = { name: 'sources', resolveId: (id: string) => id, load: (id: string) => SOURCES[id] };
  const bundle = await rollup({ input: 'main', plugins: [sources] });
  const { output } = await bundle.generate({
    format: 'system',
    chunkFileNames: '[name].js',
    // Gives every module a file of its own; otherwise Rollup could join some, and there would be
    // no `title.js` to withhold.
    manualChunks: (id) => id,
  });
  const missing = new Set(['title.js']);
  const lines: string[] = [];
  const document = {
    currentScript: null as { src: string } | null,
    createElement: () => ({}),
    head: {
      // The script must run later than append(), as in a browser: the loader records the pending
      // part only after append() returns. `currentScript` is set just while the file runs, since
      // register() reads its address there.
      append: (script: { src: string; onload?(): void; onerror?(): void }) =>
        setImmediate(() => {
          const file = output.find(({ fileName }) => script.src === `https://page.example/${fileName}`);
          if (file?.type !== 'chunk' || missing.has(file.fileName)) return script.onerror?.();
          document.currentScript = script;
          runInContext(file.code, page);
          document.currentScript = null;
          script.onload?.();
        }),
    },
  };
  const page = createContext({ document, URL, lines });
  // The loader puts `System` on `window`, and the parts call it as a global.
  runInContext('window = globalThis', page);
  runInContext(partLoader(), page);
  await new Promise<void>((onload) => document.head.append({ src: 'https://page.example/main.js', onload }));
  // The load event of `main` comes before its body has run, because `shared` must be fetched
  // first.
  while (!lines.includes('main')) await new Promise(setImmediate);

  const { open } = page as { open(): Promise<string> };
  await assert.rejects(open, /title\.js could not be loaded/);
  missing.clear();
  // Both calls share one load of the screen, hence a single 'screen' in `lines`, while show() runs
  // twice and counts to 1 and 2.
  const shown = await Promise.all([open(), open()]);
  assert.deepEqual(shown, [
    'Settings 1 https://page.example/screen.js',
    'Settings 2 https://page.example/screen.js',
  ]);
  assert.deepEqual(lines, ['main', 'title', 'screen']);
});
