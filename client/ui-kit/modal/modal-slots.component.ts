import { ChangeDetectionStrategy, Component } from '@angular/core';

/** The title of a modal. */
@Component({
  selector: 'app-modal-head',
  template: '<ng-content />',
  styles: ':host { display: block; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ModalHeadComponent {}

/** The body of a modal; it scrolls, title and buttons stay. */
@Component({
  selector: 'app-modal-content',
  template: '<ng-content />',
  styles: `
    :host {
      display: block;
      flex: 1 1 auto;
      min-height: 0;
      /* Room for the focus rings of controls at the edges. */
      margin: -4px;
      padding: 4px;
      overflow: hidden auto;
      white-space: pre-line;
      color: var(--text-soft);
      scrollbar-width: thin;
    }

    :host ::ng-deep > p:first-child {
      margin-block-start: 0;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { class: 'fades-below' },
})
export class ModalContentComponent {}

/** The buttons of a modal. */
@Component({
  selector: 'app-modal-footer',
  template: '<ng-content />',
  styles: `
    :host {
      flex: none;
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      justify-content: flex-end;
      gap: var(--space-2);
      padding-block-start: var(--space-4);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ModalFooterComponent {}
