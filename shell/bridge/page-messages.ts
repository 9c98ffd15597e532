import type { Unsubscribe } from '@base/shell-bridge';
import type { DesktopRuntime, MessageKind, PageMessage } from '../runtime/desktop-runtime';
import type { Check } from './checks';

type Checks<Args extends unknown[]> = { [K in keyof Args]: Check<Args[K]> };
type Sender = PageMessage['senderKind'];

interface Registration {
  from: Sender;
  kind: MessageKind;
  name: string;
  checks: Check<unknown>[];
  handler(...args: any[]): unknown;
}

/** Hands the pages' messages to the services, once sender, kind and arguments are what the service expects. */
export class PageMessages {
  private readonly registrations = new Set<Registration>();

  constructor(
    runtime: Pick<DesktopRuntime, 'receiveMessages'>,
    /** Gets the failures that no page waits for. */
    private readonly report: (error: unknown) => void,
  ) {
    runtime.receiveMessages((message) => this.receive(message));
  }

  /** A notice may have several handlers. */
  notice<Args extends unknown[]>(
    name: string,
    checks: [...Checks<Args>],
    handler: (...args: NoInfer<Args>) => unknown,
    from: Sender = 'main',
  ): Unsubscribe {
    return this.add({ from, kind: 'notice', name, checks, handler });
  }

  request<Args extends unknown[]>(
    name: string,
    checks: [...Checks<Args>],
    handler: (...args: NoInfer<Args>) => unknown,
  ): Unsubscribe {
    return this.add({ from: 'main', kind: 'request', name, checks, handler });
  }

  /** The page stands still until it is answered, so the handler returns a value that it already holds. */
  blocking<Args extends unknown[]>(
    name: string,
    checks: [...Checks<Args>],
    handler: (...args: NoInfer<Args>) => string | number | boolean | null | undefined,
  ): Unsubscribe {
    return this.add({ from: 'main', kind: 'blocking', name, checks, handler });
  }

  private add(registration: Registration): Unsubscribe {
    this.registrations.add(registration);
    return () => void this.registrations.delete(registration);
  }

  private receive({ senderKind, kind, name, args }: PageMessage): unknown {
    const found = [...this.registrations].filter(
      (one) => one.name === name && one.kind === kind && one.from === senderKind,
    );
    const run = ({ checks, handler }: Registration) => {
      // The values stay out of the error: they may be secrets.
      const wrong = checks.findIndex((check, at) => !check(args[at]));
      if (wrong >= 0) throw new Error(`Argument ${wrong + 1} of "${name}" is refused.`);
      return handler(...args.slice(0, checks.length));
    };
    if (kind === 'notice') return found.forEach((one) => void (async () => run(one))().catch(this.report));
    if (!found.length) throw new Error(`No handler registered for "${name}".`);
    return run(found[0]);
  }
}
