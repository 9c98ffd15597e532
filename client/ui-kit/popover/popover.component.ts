/*
 * Keeps its content in a template and has its own PopoverService show that template beside an
 * anchor. With autoClose it also traps the focus inside the panel; without it the focus stays
 * where it was. The open state and the anchor live in the service, and this class passes them on
 * to the directives that mark the anchor.
 */
import { type FocusTrap, FocusTrapFactory } from '@angular/cdk/a11y';
import type { ConnectedPosition } from '@angular/cdk/overlay';
import {
  ChangeDetectionStrategy,
  Component,
  inject,
  input,
  model,
  type OnDestroy,
  type TemplateRef,
  viewChild,
  ViewContainerRef,
} from '@angular/core';

import { controls } from '../overlay/keyboard-control';
import { ActiveThemeService } from '../theme/active-theme.service';
import { PopoverService } from './popover.service';

/** A small panel of free content beside the element that was clicked. */
@Component({
  selector: 'app-popover',
  template: `
    <ng-template #panel>
      <div
        class="panel"
        role="dialog"
        tabindex="-1"
        (keydown.tab)="onTab($event)"
        (keydown.shift.tab)="onTab($event)"
      >
        <ng-content />
      </div>
    </ng-template>
  `,
  styleUrl: '../overlay/connected-panel.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [PopoverService],
})
export class PopoverComponent implements OnDestroy {
  /** A click beside it closes it. Without this, only the host does. */
  readonly autoClose = input(true);
  /**
   * A model, because open writes the classes back after adjusting them to the theme.
   */
  readonly panelClass = model<string | string[]>('popover-class');
  /** Places to try before the usual ones. */
  readonly position = input<readonly ConnectedPosition[]>([]);
  private readonly service = inject(PopoverService);
  private readonly viewContainer = inject(ViewContainerRef);
  private readonly themes = inject(ActiveThemeService);
  private readonly focusTraps = inject(FocusTrapFactory);

  readonly open$ = this.service.open$;
  private readonly panel = viewChild.required<TemplateRef<void>>('panel');
  private focusTrap?: FocusTrap;

  /**
   * Elements that share the popover compare themselves with this when open$ emits, to see which of
   * them opened it.
   */
  get anchor(): HTMLElement | undefined {
    return this.service.anchor;
  }

  ngOnDestroy(): void {
    // The panel is shown in an overlay outside this element, so it has to be closed explicitly.
    this.close();
  }

  open(anchor: HTMLElement): void {
    const classes = this.currentClasses();
    this.panelClass.set(classes);
    const overlay = this.service.open(
      this.panel(),
      this.viewContainer,
      anchor,
      this.autoClose(),
      this.position(),
      classes,
    );
    // The panel exists only once the service has shown the template, so it can be looked up no
    // earlier.
    const content = overlay.overlayElement.querySelector<HTMLElement>('.panel')!;
    // It goes by the name of what opened it.
    content.ariaLabel = (anchor.querySelector(controls) ?? anchor).ariaLabel ?? anchor.textContent.trim();
    // Without autoClose the user may go on working beside the popover, so the focus is neither
    // moved nor trapped.
    if (!this.autoClose()) return;
    // A shared popover can be opened for a second anchor without close in between; the trap of the
    // first opening has to go first.
    this.focusTrap?.destroy();
    this.focusTrap = this.focusTraps.create(content);
    content.focus({ preventScroll: true });
  }

  close(): void {
    this.focusTrap?.destroy();
    this.service.close();
  }

  /** A popover without controls closes on Tab, like a menu. */
  protected onTab(event: Event): void {
    // currentTarget is the panel that listens, whichever element inside it has the focus. If it
    // holds a control, Tab keeps its usual effect.
    if ((event.currentTarget as HTMLElement).querySelector(controls)) return;
    event.preventDefault();
    this.close();
  }

  private currentClasses(): string[] {
    const given = this.panelClass();
    const classes = typeof given === 'string' ? given.split(' ').filter(Boolean) : given;
    // The dark class may be left from an earlier opening, since open stores its result. It is
    // taken out first, so a light theme loses it.
    const others = classes.filter((name) => name !== 'theme--dark');
    if (!this.themes.isDark) return others;
    // Fewer names in others means that the class was there already, and it is not added twice. In
    // the dark, "popover-class" becomes popover-class and theme--dark.
    return others.length < classes.length ? classes : [...classes, 'theme--dark'];
  }
}
