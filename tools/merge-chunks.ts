import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { buildSync, transformSync } from 'esbuild';
import { rollup } from 'rollup';

interface BuildRecord {
  outputs: Record<string, { entryPoint?: string; imports: { path: string; kind: string }[] }>;
}

/** What people open, by the source files that the router and the start fetch for it. */
const STAGES = {
  main: ['client/main.ts'],
  login: [
    'client/login/index.ts',
    'client/login/start/start.component.ts',
    'client/login/form/login-form.component.ts',
  ],
  /** Fetched on every screen, once it stands. */
  page: [
    'client/core/session/date-language.ts',
    'client/frame/notices/notices.component.ts',
    'client/ui-kit/tooltip/tooltip-panel.component.ts',
    'client/frame/page-services.ts',
    'client/frame/hosts/feedback.component.ts',
    'client/frame/hosts/global-error-message.component.ts',
    'client/frame/no-connection/no-connection-modal.component.ts',
  ],
  'signed-in': [
    'client/frame/dashboard/dashboard-routes.ts',
    'client/messaging/data-load/data-manager.service.ts',
    'client/messaging/messaging-services.ts',
    'client/core/services/online-status.service.ts',
    'client/chats/index.ts',
  ],
  chat: [
    'client/chats/message-view/chat-messages.component.ts',
    'client/chats/message-view/rehearsal.ts',
    'client/chats/message-view/text/message-markup.service.ts',
    'client/chats/composer/quill.ts',
  ],
};
type Stage = keyof typeof STAGES;
const COMPILED_AHEAD: readonly string[] = ['chat'] satisfies Stage[];
/** Chromium then compiles the file in the background as it arrives, not each function when it is first called. */
const COMPILE_ALL = '//# allFunctionsCalledOnLoad\n';

/**
 * The builder makes a file for every combination of screens that share some code: a hundred, most of them tiny, and a
 * start waits for half of them. This puts together what is needed together, as classic scripts, whose compiled code the
 * browser keeps. `folder` holds the build and its record.
 */
export async function mergeChunks(folder: string): Promise<void> {
  const record = join(folder, 'stats.json');
  const { outputs } = JSON.parse(readFileSync(record, 'utf8')) as BuildRecord;
  const stages = stagesOf(outputs);
  const page = join(folder, 'index.html');
  const html = readFileSync(page, 'utf8');
  const [, main] = /<script src="(main-\w+\.js)"/.exec(html)!;

  const bundle = await rollup({
    input: join(folder, main),
    treeshake: false,
    preserveEntrySignatures: false,
    onLog: (level, log, handle) => {
      if (log.code === 'CIRCULAR_CHUNK') throw new Error(`${log.message} They would wait for each other.`);
      handle(level, log);
    },
  });
  const loader = partLoader();
  const { output } = await bundle.generate({
    format: 'system',
    plugins: [
      {
        name: 'finish',
        renderChunk: (code, { name, isEntry }) =>
          (COMPILED_AHEAD.includes(name) ? COMPILE_ALL : '') +
          (isEntry ? loader : '') +
          transformSync(code, { minify: true }).code,
      },
    ],
    entryFileNames: 'main-[hash].js',
    chunkFileNames: ({ name }) => `${name.replace(/-[A-Z0-9]{8}$/, '')}-[hash].js`,
    manualChunks: (path) => nameFor(stages.get(basename(path))),
  });
  await bundle.close();

  for (const path of bundle.watchFiles) rmSync(path);
  for (const file of output) if (file.type === 'chunk') writeFileSync(join(folder, file.fileName), file.code);
  rmSync(record);
  const [{ fileName }] = output;
  const script = `<script src="${fileName}" defer>`;
  writeFileSync(
    page,
    html.replace(/<link rel="modulepreload"[^>]*>/g, '').replace(/<script src="main-[^>]*>/, script),
  );
}

export function partLoader(): string {
  const entryPoints = [join(import.meta.dirname, 'part-loader.ts')];
  return buildSync({ entryPoints, bundle: true, minify: true, write: false }).outputFiles[0].text;
}

/** The stages that cannot do without a file. */
function stagesOf(outputs: BuildRecord['outputs']): Map<string, Set<Stage>> {
  const stages = new Map<string, Set<Stage>>();
  const add = (file: string, stage: Stage): void => {
    const known = stages.get(file) ?? new Set();
    if (known.has(stage)) return;
    stages.set(file, known.add(stage));
    for (const { path, kind } of outputs[file]?.imports ?? [])
      if (kind === 'import-statement') add(path, stage);
  };
  for (const [stage, sources] of Object.entries(STAGES) as [Stage, string[]][])
    for (const source of sources) {
      const file = Object.keys(outputs).find((name) => outputs[name].entryPoint === source);
      if (!file) throw new Error(`${source} is no longer fetched by itself: bring the stages up to date.`);
      add(file, stage);
    }
  return stages;
}

/**
 * A file belongs to the first stage that needs it. What every screen fetches, and what other stages share with the login
 * page, goes into "common".
 */
function nameFor(stages: Set<Stage> | undefined): string | undefined {
  const first = (Object.keys(STAGES) as Stage[]).find((stage) => stages?.has(stage));
  return first === 'page' || (first === 'login' && stages!.size > 1) ? 'common' : first;
}
