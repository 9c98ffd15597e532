/*
 * Bundles four entry points with esbuild, two of them for Node and two for a page, and gathers
 * what they need under dist. The bundles run in parallel, and one failure rejects the whole build
 * before anything is copied. Clearing dist/shell has to come first, because the bundles and the
 * copied shell files both land there.
 */
import { cpSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { build, type BuildOptions } from 'esbuild';

export const IN_NODE: BuildOptions = {
  bundle: true,
  platform: 'node',
  format: 'esm',
  target: 'node20',
  packages: 'external',
};

/** Makes "dist" the desktop application: the shell for both runtimes, beside the built client. */
export async function buildShell(): Promise<void> {
  rmSync('dist/shell', { recursive: true, force: true });
  const inPage: BuildOptions = { bundle: true, target: 'es2022' };
  const bundle = (entry: string, name: string, options: BuildOptions) =>
    build({ ...options, entryPoints: [`shell/runtime/${entry}.ts`], outfile: `dist/shell/${name}` });
  await Promise.all([
    bundle('electron/entry', 'electron.mjs', IN_NODE),
    // A sandboxed preload script can load nothing but this module.
    bundle('electron/preload', 'preload.cjs', { ...inPage, format: 'cjs', external: ['electron'] }),
    bundle('chromium/entry', 'chromium.mjs', IN_NODE),
    bundle('chromium/page-script', 'page-script.js', { ...inPage, format: 'iife' }),
  ]);
  for (const path of ['shell/config.json', 'shell/settings.json', 'shell/windows', 'assets/build'])
    cpSync(path, `dist/${path}`, { recursive: true });

  const read = (file: string) => JSON.parse(readFileSync(file, 'utf8'));
  const { name, version } = read('package.json');
  const productName = read('shell/config.json').appName;
  // Electron, when started on the dist folder, finds its entry through "main", which is relative
  // to this file.
  writeFileSync(
    'dist/package.json',
    JSON.stringify({ name, productName, version, main: 'shell/electron.mjs' }),
  );
}
