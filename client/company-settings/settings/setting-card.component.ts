/*
 * Presents a single setting card and passes edits on to the shared SettingsForm, which holds the
 * values. The component itself keeps only the text being typed into a field of days, so that the
 * form can correct a number without disturbing the typing.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { isNarrow } from '@core/services/current-window-width';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { CardComponent } from '@kit/panels/card.component';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import { type Option, SelectBoxComponent } from '@kit/selection/select-box.component';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import { RefusalComponent } from '../refusal.component';
import type { SettingCard, SettingKey, StorageKey } from './setting-cards';
import type { SettingsForm } from './settings-form';

const NOTICE_TEXTS = 'dashboard.companySettings.settings.expiryNotification.options';

/** Draws one entry of the table of cards, and writes its changes into the form. */
@Component({
  selector: 'app-setting-card',
  imports: [
    CardComponent,
    CheckboxComponent,
    FormsModule,
    InfoBannerComponent,
    LabelInputComponent,
    RefusalComponent,
    SelectBoxComponent,
    ToggleComponent,
    TranslatePipe,
  ],
  templateUrl: './setting-card.component.html',
  styleUrl: '../cards.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SettingCardComponent {
  readonly card = input.required<SettingCard>();
  readonly form = input.required<SettingsForm>();
  readonly mayEdit = input.required<boolean>();
  private readonly translate = inject(TranslateService);
  protected readonly isNarrow = isNarrow;

  /**
   * A card with staysUsable is not locked even without the right to edit.
   */
  protected readonly isLocked = computed(() => !this.mayEdit() && !this.card().staysUsable);
  /** A field of days shows what is being typed until it is left, and then what the form has made of it. */
  protected readonly typed = signal<Partial<Record<SettingKey, string>>>({});
  /**
   * Offers 1 to 14. Index 0 gives the value 1 with the singular text; index 13 gives 14 with the
   * plural.
   */
  protected readonly noticeOptions = computed(() =>
    Array.from({ length: 14 }, (_, index): Option => {
      const count = index + 1;
      const key = index ? `${NOTICE_TEXTS}.plural` : `${NOTICE_TEXTS}.single`;
      return { value: count, text: `${count} ${this.translate.instant(key, { count })}` };
    }),
  );

  /**
   * The two kinds of field take different input. The channel default is set as a number of days,
   * where '1.5' becomes 1.5 and both '' and 'abc' become 0. Storage times go to setDays as raw
   * text, which the form interprets.
   */
  protected typeDays(key: StorageKey | 'channel_message_ttl_default', text: string): void {
    // Replaces the whole record instead of merging, so text typed earlier in another field is
    // dropped and that field shows the form's value again.
    this.typed.set({ [key]: text });
    if (key === 'channel_message_ttl_default') this.form().set(key, Number(text) || 0);
    else this.form().setDays(key, text);
  }
}
