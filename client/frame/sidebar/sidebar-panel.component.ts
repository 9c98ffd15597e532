import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  DOCUMENT,
  effect,
  ElementRef,
  inject,
  input,
  inputBinding,
  outputBinding,
  reflectComponentType,
  signal,
  type Type,
  untracked,
  viewChild,
  ViewContainerRef,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { tellMissingCode } from '@core/dialogs/missing-code';
import { isNarrow } from '@core/services/current-window-width';
import { ActiveSidebarTypeEnum } from '@core/store/active-sidebar';
import { selectActiveChat } from '@core/store/chats';
import { TouchHandlerDirective } from '@kit/directives/touch-handler.directive';
import { RightSidebarService } from '@kit/layout/right-sidebar.service';
import { injectBackLayer } from '@kit/overlay/back-layers';
import { catchLostFocus } from '@kit/overlay/catch-lost-focus';
import { rememberFocus } from '@kit/overlay/focus-return';
import { AsideTitleComponent } from '@kit/panels/aside-title.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { Store } from '@ngrx/store';
import { map } from 'rxjs';
import { panelsClosedBySwipe, parentPanels, sidebarPanels } from './sidebar-contents';

const closingOutputs = ['onClose', 'notify'];

/** Loads and shows the open panel of the right sidebar. */
@Component({
  selector: 'app-sidebar-panel',
  imports: [AsideTitleComponent, LoadFailedComponent],
  hostDirectives: [TouchHandlerDirective],
  template: `
    <ng-container #slot />
    @if (hasFailed()) {
      <div>
        <app-aside-title (onClose)="close()" />
        <app-load-failed (retry)="load(type())" />
      </div>
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { tabindex: '-1', '(keydown.escape)': 'onEscape($event)' },
})
export class SidebarPanelComponent {
  readonly type = input.required<ActiveSidebarTypeEnum>();
  private readonly sidebar = inject(RightSidebarService);
  private readonly router = inject(Router);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly lifetime = inject(DestroyRef);
  private readonly slot = viewChild.required('slot', { read: ViewContainerRef });

  protected readonly hasFailed = signal(false);
  private readonly url = toSignal(this.router.events.pipe(map(() => this.router.url)), {
    initialValue: this.router.url,
  });
  private readonly inputs: Record<string, () => unknown> = {
    chat: inject(Store).selectSignal(selectActiveChat),
    isBroadcast: computed(() => this.url().endsWith('/broadcasts')),
    activeSidebarType: this.type,
  };
  private shown?: Type<unknown>;

  constructor() {
    injectBackLayer(isNarrow, () => this.goBack());
    effect(() => {
      const type = this.type();
      untracked(() => void this.load(type));
    });
    afterRenderEffect(() => {
      if (!this.sidebar.isAwaitingFocus()) return;
      this.sidebar.isAwaitingFocus.set(false);
      this.element.focus({ preventScroll: true });
    });
    inject(TouchHandlerDirective).onRightSwipe.subscribe(() => {
      if (panelsClosedBySwipe.has(this.type())) this.close();
    });
    catchLostFocus(this.element);
    const returnFocus = rememberFocus(inject(DOCUMENT));
    this.lifetime.onDestroy(() => returnFocus(this.element));
  }

  protected async load(type: ActiveSidebarTypeEnum): Promise<void> {
    this.hasFailed.set(false);
    const component = await sidebarPanels[type]?.().catch(tellMissingCode);
    if (this.lifetime.destroyed || type !== this.type()) return;
    this.hasFailed.set(!component);
    if (component !== this.shown) this.show(component);
  }

  protected close(): void {
    this.sidebar.setActiveSidebarType(ActiveSidebarTypeEnum.Closed);
  }

  protected onEscape(event: Event): void {
    // An open menu or dialog takes the key first, and so does a text field.
    const isInField = (event.target as Element).closest('input, textarea, [contenteditable]');
    if (!event.defaultPrevented && !isInField) this.goBack();
  }

  private goBack(): void {
    const parent = parentPanels[this.type()];
    if (parent) this.sidebar.setActiveSidebarType(parent);
    else this.close();
  }

  private show(component: Type<unknown> | undefined): void {
    // The control that led to the next panel goes with the old one.
    if (this.element.matches(':focus-within')) this.element.focus();
    this.shown = component;
    this.slot().clear();
    if (!component) return;
    const { inputs, outputs } = reflectComponentType(component)!;
    const bindings = [
      ...inputs
        .filter(({ templateName }) => templateName in this.inputs)
        .map(({ templateName }) => inputBinding(templateName, this.inputs[templateName])),
      ...outputs
        .filter(({ templateName }) => closingOutputs.includes(templateName))
        .map(({ templateName }) => outputBinding(templateName, () => this.goBack())),
    ];
    this.slot().createComponent(component, { bindings });
  }
}
