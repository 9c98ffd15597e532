import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  computed,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { ApiError } from '@core/request/api-error';
import { ButtonComponent } from '@kit/button/button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { injectDialogError } from '@kit/modal/dialog-error';
import { NameModalComponent } from '@kit/modal/name-modal.component';
import { AlertComponent } from '@kit/panels/alert.component';
import { TranslatePipe } from '@ngx-translate/core';
import { type Observable, firstValueFrom } from 'rxjs';

/** All texts are translation keys. */
export interface NameRequest {
  header: string;
  content?: string;
  nameLabel: string;
  confirm: string;
  /** Shown when the server refuses; the dialog then stays open. */
  failure: string;
  name: string;
  isUnchanged: (name: string) => boolean;
  /** Asks for an address as well. */
  link?: { label: string; fault: (link: string) => string };
  help?: { text: string; run: () => void };
  save: (name: string, link: string) => Observable<unknown>;
}

/** Names a new webhook or whiteboard link, or renames one. */
@Component({
  selector: 'app-name-dialog',
  imports: [
    AlertComponent,
    ButtonComponent,
    FormsModule,
    LabelInputComponent,
    NameModalComponent,
    TranslatePipe,
  ],
  template: `
    @let asked = request();
    <app-name-modal
      [heading]="asked.header"
      [description]="asked.content ?? ''"
      [label]="asked.nameLabel"
      [confirm]="asked.confirm"
      [maxLength]="50"
      [error]="error()"
      [canSubmit]="inputValid()"
      [isSaving]="isSaving()"
      [(name)]="name"
      (submitted)="save()"
      (dismissed)="closed.emit()"
    >
      @if (asked.link; as field) {
        <app-label-input
          type="url"
          [label]="field.label | translate"
          [valid]="!linkFault()"
          [ngModel]="link()"
          (ngModelChange)="link.set($event); linkFault.set('')"
          (enter)="save()"
        />
        @if (linkFault()) {
          <app-alert type="danger">{{ linkFault() | translate }}</app-alert>
        }
      }
      @if (asked.help; as help) {
        <app-button footer [text]="help.text" buttonType="linkButton" (clicked)="help.run()" />
      }
    </app-name-modal>
  `,
  styles: `
    app-label-input,
    app-alert {
      margin-block-start: var(--space-3);
    }

    [footer] {
      margin-inline-end: auto;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class NameDialogComponent {
  readonly request = input.required<NameRequest>();
  readonly closed = output<void>();
  private readonly destroyRef = inject(DestroyRef);

  protected readonly name = linkedSignal(() => this.request().name);
  protected readonly link = signal('');
  protected readonly linkFault = signal('');
  protected readonly isSaving = signal(false);
  protected readonly error = injectDialogError();
  protected readonly inputValid = computed(() => {
    const { isUnchanged, link } = this.request();
    return !!this.name().trim() && !isUnchanged(this.name()) && (!link || !!this.link().trim());
  });

  protected async save(): Promise<void> {
    if (!this.inputValid() || this.isSaving()) return;
    const { link, save, failure } = this.request();
    this.error.set('');
    this.linkFault.set(link?.fault(this.link()) ?? '');
    if (this.linkFault()) return;
    this.isSaving.set(true);
    const answer = await firstValueFrom(save(this.name(), this.link()));
    this.isSaving.set(false);
    if (answer instanceof ApiError) this.error.set(answer.textOr(failure));
    else if (!this.destroyRef.destroyed) this.closed.emit();
  }
}
