import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  inject,
  input,
  model,
  output,
  signal,
} from '@angular/core';
import { injectDialogError } from '@kit/modal/dialog-error';
import { NameModalComponent } from '@kit/modal/name-modal.component';

/** Asks for an attribute's name. It closes with that name, or with nothing when it is dismissed. */
@Component({
  selector: 'app-attribute-name',
  imports: [NameModalComponent],
  template: `
    <app-name-modal
      label="dashboard.companySettings.userInfos.addAttribute.placeholder"
      confirm="dashboard.companySettings.userInfos.addAttribute.submit"
      [heading]="heading()"
      [maxLength]="40"
      [error]="error()"
      [isSaving]="isSaving()"
      [canSubmit]="!!name().trim()"
      [(name)]="name"
      (submitted)="submit($event.trim())"
      (dismissed)="closed.emit(null)"
    />
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class AttributeNameComponent {
  /** Translation key. */
  readonly heading = input.required<string>();
  readonly name = model('');
  /** Runs before the dialog closes. If it yields the text of a failure, the dialog stays. */
  readonly store = input<(name: string) => Promise<string | null>>();
  readonly closed = output<string | null>();
  private readonly lifetime = inject(DestroyRef);

  protected readonly isSaving = signal(false);
  protected readonly error = injectDialogError();

  protected async submit(name: string): Promise<void> {
    this.isSaving.set(true);
    this.error.set('');
    this.error.set((await this.store()?.(name)) ?? '');
    this.isSaving.set(false);
    if (!this.error() && !this.lifetime.destroyed) this.closed.emit(name);
  }
}
