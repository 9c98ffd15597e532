import type { Browser, Page } from '@playwright/test';
import { build } from 'esbuild';
import type { DemoAccount } from '../../server/demo/demo';

let script: Promise<string> | undefined;

const bundle = async (): Promise<string> => {
  const { outputFiles } = await build({
    entryPoints: ['client/messaging/testing/headless-client.ts'],
    bundle: true,
    write: false,
    format: 'esm',
    target: 'es2022',
    tsconfig: 'tsconfig.json',
  });
  return outputFiles[0].text;
};

/** The messaging client of one person, in a browser of their own and without any screen. */
export class HeadlessClient {
  private constructor(private readonly page: Page) {}

  static async signIn(browser: Browser, address: string, account: DemoAccount): Promise<HeadlessClient> {
    const page = await (await browser.newContext()).newPage();
    const body = `<!doctype html><title>client</title><script type="module" src="client.js"></script>`;
    await page.route(`${address}/`, (route) => route.fulfill({ contentType: 'text/html', body }));
    await page.route(`${address}/client.js`, async (route) =>
      route.fulfill({ contentType: 'text/javascript', body: await (script ??= bundle()) }),
    );
    await page.goto(address);
    const client = new HeadlessClient(page);
    await client.call('signIn', account.email, account.password, account.keyPassword!);
    await client.call('load');
    return client;
  }

  /** Everything that was in the page's memory is gone, as after a crash. */
  async reload(): Promise<void> {
    await this.page.reload();
    await this.call('load');
  }

  write(chat: string, texts: readonly string[]): Promise<void> {
    return this.call('write', chat, texts);
  }

  history(chat: string): Promise<string[]> {
    return this.call('history', chat);
  }

  /** What push has brought since the page was loaded, by chat. */
  received(): Promise<Record<string, string[]>> {
    return this.page.evaluate('messenger.then(({ received }) => received)');
  }

  /** Texts that are not in the history, and whether they failed for good. */
  pending(chat: string): Promise<[text: string, failed: boolean][]> {
    return this.call('pending', chat);
  }

  resend(chat: string): Promise<void> {
    return this.call('resend', chat);
  }

  /** Any operation of the client's page. */
  call<T>(name: string, ...args: unknown[]): Promise<T> {
    return this.page.evaluate(`messenger.then((client) => client.${name}(...${JSON.stringify(args)}))`);
  }
}
