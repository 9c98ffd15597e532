import {
  ApplicationRef,
  assertInInjectionContext,
  type ComponentRef,
  createComponent,
  DestroyRef,
  EnvironmentInjector,
  inject,
  Injector,
  type InputSignalWithTransform,
  type OutputRef,
  type Type,
} from '@angular/core';
import { tellMissingCode } from '@core/dialogs/missing-code';
import { awaitCode } from '../overlay/await-code';
import { ConfirmDialogComponent, type Question } from './confirm-dialog.component';

/** A component around an `app-modal` or `app-fullscreen-modal`. It emits `closed`, with its result if it has one, and is then destroyed. */
export interface Dialog<R = any> {
  readonly closed: OutputRef<R>;
}

type InputsOf<C> = {
  [
    K in keyof C as C[K] extends InputSignalWithTransform<any, any> ? K : never
  ]?: C[K] extends InputSignalWithTransform<any, infer Value> ? Value : never;
};
type ResultOf<C> = C extends Dialog<infer R> ? R : never;

/**
 * Opens dialogs for the component or service that asks for it. They see its providers and close when it is destroyed,
 * so a row of a windowed list must leave this to its screen.
 */
export function injectDialogs(): Dialogs {
  assertInInjectionContext(injectDialogs);
  return new Dialogs();
}

export class Dialogs {
  private readonly injector = inject(Injector);
  private readonly environmentInjector = inject(EnvironmentInjector);
  private readonly application = inject(ApplicationRef);
  private readonly owner = inject(DestroyRef);

  private readonly opened = new Map<Type<Dialog>, () => void>();
  private newestRequest = 0;

  constructor() {
    this.owner.onDestroy(() => this.closeAll());
  }

  /**
   * `open(() => import('./rename.component').then((m) => m.RenameComponent), { file })`. Resolves to the dialog's
   * result, or to undefined if it never opened or was closed from outside.
   */
  async open<C extends Dialog>(
    load: () => Promise<Type<C>>,
    inputs: NoInfer<InputsOf<C>> = {},
  ): Promise<ResultOf<C> | undefined> {
    const request = ++this.newestRequest;
    const component = await awaitCode(load()).catch(tellMissingCode);
    // Of several clicks made while code was loading, the last one counts.
    if (!component || request !== this.newestRequest) return undefined;
    const result = this.show(component, inputs);
    // At once, as the next key is meant for it.
    this.application.tick();
    return result;
  }

  /** True once the user has agreed and the question's action, if any, has succeeded. */
  async confirm(question: Question): Promise<boolean> {
    return (await this.show(ConfirmDialogComponent, { question })) === true;
  }

  /** Also drops a dialog whose code is still loading. */
  closeAll(): void {
    this.newestRequest++;
    for (const close of [...this.opened.values()].reverse()) close();
  }

  private async show<C extends Dialog>(component: Type<C>, inputs: object): Promise<ResultOf<C> | undefined> {
    if (this.owner.destroyed || this.opened.has(component)) return undefined;
    const dialog = this.create(component, inputs);
    return new Promise((resolve) => {
      const close = (result?: ResultOf<C>) => {
        // A dialog may report that it closes once more while it is destroyed.
        if (!this.opened.delete(component)) return;
        dialog.destroy();
        resolve(result);
      };
      this.opened.set(component, close);
      dialog.instance.closed.subscribe(close);
    });
  }

  private create<C>(component: Type<C>, inputs: object): ComponentRef<C> {
    const { environmentInjector, injector: elementInjector } = this;
    const dialog = createComponent(component, { environmentInjector, elementInjector });
    for (const [name, value] of Object.entries(inputs)) dialog.setInput(name, value);
    this.application.attachView(dialog.hostView);
    // A full-window dialog is drawn in place. Destroying the component removes its element again.
    const host = dialog.location.nativeElement as HTMLElement;
    host.style.display = 'contents';
    document.body.append(host);
    return dialog;
  }
}
