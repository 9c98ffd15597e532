import { CdkTrapFocus } from '@angular/cdk/a11y';
import type { ConnectedPosition, OverlayRef } from '@angular/cdk/overlay';
import { TemplatePortal } from '@angular/cdk/portal';
import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  Injector,
  input,
  linkedSignal,
  model,
  type OnDestroy,
  output,
  signal,
  type TemplateRef,
  untracked,
  viewChild,
  ViewContainerRef,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import dayjs from 'dayjs';
import { fromEvent, map, takeUntil } from 'rxjs';

import { ButtonComponent } from '../button/button.component';
import { FormControlBase, provideFormControl } from '../controls/form-control';
import { IconComponent } from '../icon/icon.component';
import { FormCare } from '../modal/form-care';
import { BackLayers } from '../overlay/back-layers';
import {
  closeOnEscape,
  createConnectedOverlay,
  directionOf,
  dropDownPositions,
} from '../overlay/connected-overlay';
import { ActiveThemeService } from '../theme/active-theme.service';
import { DateCalendarComponent } from './date-calendar.component';
import { clamp, isWithin } from './date-limits';
import { TimeStepperComponent } from './time-stepper.component';
import { type PickerType, TypedDateAdapter } from './typed-date-adapter';

/** Places beside the field, for low windows: first the outer side, as the inner one may hold another date. */
function besideField(field: Element): ConnectedPosition[] {
  const { left, right } = field.getBoundingClientRect();
  const isOnLeft = left + right < innerWidth;
  const sides = ['start', 'end'] as const;
  const [near, far] = isOnLeft === (directionOf(field) === 'ltr') ? sides : sides.toReversed();
  return [near, far].flatMap((originX) =>
    (['top', 'bottom', 'center'] as const).map((y): ConnectedPosition => ({
      originX,
      originY: y,
      overlayX: originX === 'start' ? 'end' : 'start',
      overlayY: y,
    })),
  );
}

function toDate(value: dayjs.ConfigType): Date | null {
  if (!value) return null;
  const date = value instanceof Date ? value : new Date(dayjs.isDayjs(value) ? value.valueOf() : value);
  return Number.isNaN(date.getTime()) ? null : date;
}

/** A date field. Focusing it opens a calendar and a clock; the user types on, or goes there with the down arrow. */
@Component({
  selector: 'app-date-time-picker',
  imports: [
    ButtonComponent,
    CdkTrapFocus,
    DateCalendarComponent,
    IconComponent,
    TimeStepperComponent,
    TranslatePipe,
  ],
  templateUrl: './date-time-picker.component.html',
  styleUrls: ['../controls/framed-field.css', './date-time-picker.component.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [provideFormControl(() => DateTimePickerComponent)],
  // So the panel's buttons work while the form refuses the field.
  viewProviders: [FormCare],
  host: { '[class.labelled]': '!!label()', '[class.open]': '!!overlay()', '[class.disabled]': 'disabled()' },
})
export class DateTimePickerComponent extends FormControlBase<dayjs.ConfigType> implements OnDestroy {
  /** The value, for hosts without a form. */
  readonly defaultValue = model<Date | null>(new Date());
  /** The earliest moment that can be chosen. */
  readonly startDate = input<Date | null>();
  readonly maxDate = input<Date | null>();
  /** Already translated. Names the field for screen readers when it has no label. */
  readonly placeholder = input('');
  /** A translation key or a finished text. */
  readonly label = input<string | null>();
  readonly disabled = model(false);
  readonly showIcon = input(true);
  readonly timeFormat12Hours = input(false);
  /** An emptied field means that there is no date. */
  readonly optional = input(false);
  readonly pickerType = input<PickerType>('both');
  readonly dateTimeChange = output<Date | null>();
  readonly dateTimePickerClosed = output<Date | null>();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly injector = inject(Injector);
  private readonly viewContainer = inject(ViewContainerRef);
  private readonly translations = inject(TranslateService);
  private readonly themes = inject(ActiveThemeService);
  private readonly layers = inject(BackLayers);

  protected readonly overlay = signal<OverlayRef | undefined>(undefined);
  readonly isOpen = computed(() => !!this.overlay());
  /** What the user has entered since the panel opened. */
  protected readonly entered = signal<Date | null>(null);
  protected readonly locale = toSignal(this.translations.onLangChange.pipe(map(({ lang }) => lang)), {
    initialValue: this.translations.getCurrentLang() ?? 'en',
  });
  protected readonly limits = computed(() => ({
    min: toDate(this.startDate()),
    max: toDate(this.maxDate()),
  }));
  /**
   * What the open panel shows; it becomes the value when confirmed. Until the user enters a date it follows the host's
   * value, which may change meanwhile: a new start of an event moves its end.
   */
  protected readonly draft = computed(() =>
    clamp(this.entered() ?? this.defaultValue() ?? this.openedAt(), this.limits()),
  );
  private readonly openedAt = signal(new Date());
  private readonly adapter = computed(
    () => new TypedDateAdapter(this.locale(), this.pickerType(), this.timeFormat12Hours()),
  );
  protected readonly text = computed(() => this.adapter().format(this.defaultValue()));
  /** The typed text is no date, or not one that may be chosen. The value is still the former one. */
  protected readonly isWrong = linkedSignal({ source: this.text, computation: () => false });
  private readonly field = viewChild.required<ElementRef<HTMLInputElement>>('field');
  private readonly panel = viewChild.required<TemplateRef<void>>('panel');
  private readonly calendar = viewChild(DateCalendarComponent);
  /** Like `isWrong`, but not reset when the host changes the value below the typed text. */
  private isRefused = false;
  private isFormConnected = false;

  constructor() {
    super();
    inject(FormCare, { skipSelf: true }).refuseWhile(() =>
      this.isWrong() ? { field: this.field().nativeElement, text: 'owlDateTime.wrong' } : null,
    );
    effect(() => {
      if (this.disabled()) untracked(() => this.close());
    });
    afterRenderEffect(() => {
      this.text();
      // The value may change under the focus; typing is to replace it.
      const field = this.field().nativeElement;
      if (document.activeElement === field) field.select();
    });
    effect(() => {
      this.limits();
      untracked(() => this.retryWrongText());
    });
  }

  ngOnDestroy(): void {
    const overlay = this.overlay();
    this.overlay.set(undefined);
    overlay?.dispose();
  }

  override registerOnChange(report: (value: dayjs.ConfigType) => void): void {
    super.registerOnChange(report);
    this.isFormConnected = true;
  }

  override writeValue(value: dayjs.ConfigType): void {
    const date = toDate(value);
    this.defaultValue.set(date);
    // A form starts by writing null, which must not overwrite its host's value.
    if (!this.isFormConnected) return;
    // Handing the form its own value back would mark it as edited.
    if (date && date !== value) this.reportChange(date);
    this.dateTimeChange.emit(date);
  }

  override setDisabledState(isDisabled: boolean): void {
    this.disabled.set(isDisabled);
  }

  protected open(): void {
    if (this.overlay() || this.disabled()) return;
    this.openedAt.set(new Date());
    this.entered.set(null);
    const overlay = createConnectedOverlay(this.injector, {
      anchor: this.element,
      positions: [...dropDownPositions, ...besideField(this.element)],
      panelClass: this.themes.className,
    });
    this.overlay.set(overlay);
    overlay.attach(new TemplatePortal(this.panel(), this.viewContainer)).detectChanges();
    const panel = overlay.overlayElement;
    // A press beside the panel takes over the chosen date, before the pressed button reads the value.
    fromEvent(document, 'pointerdown', { capture: true })
      .pipe(takeUntil(overlay.detachments()))
      .subscribe(({ target }) => {
        const focused = document.activeElement as HTMLElement;
        // A dialog above it, such as the host's objection to a month, makes the panel inert and leaves it open.
        const isCovered = panel.closest('[inert]');
        if (isCovered || panel.contains(target as Node) || this.element.contains(focused)) return;
        // An hour that was typed is reported when its field loses the focus.
        focused.blur();
        this.commitEntry();
        this.entered.set(null);
        if (!this.element.contains(target as Node)) this.close();
      });
    closeOnEscape(overlay, () => this.giveUp());
    overlay.detachments().subscribe(this.layers.openPanel(() => this.giveUp()));
  }

  protected enterPanel(event: Event): void {
    event.preventDefault();
    this.open();
    const calendar = this.calendar();
    if (calendar) calendar.focus();
    else this.overlay()?.overlayElement.querySelector('input')?.focus();
  }

  protected chooseDay(date: Date): void {
    this.entered.set(date);
    this.isWrong.set(false);
    if (this.pickerType() === 'calendar') this.confirm();
  }

  protected confirm(): void {
    // Where nothing was typed, the date that the panel shows is meant.
    if (this.field().nativeElement.value === this.text()) this.entered.set(this.draft());
    this.commitEntry();
    this.closeToField();
  }

  protected giveUp(): void {
    this.showValue();
    this.closeToField();
  }

  protected commit(date: Date | null): void {
    // Resets the field before the host is told. If the host refuses the date, the binding would not do it.
    this.showValue();
    this.entered.set(date);
    this.defaultValue.set(date);
    this.reportChange(date);
    this.dateTimeChange.emit(date);
  }

  protected onTyping(): void {
    this.open();
    const date = this.typedDate();
    this.entered.set(date);
    // Removes the error at once: the buttons that it locks or moves could otherwise miss the next press.
    if (date) this.isWrong.set(false);
  }

  protected onEnter(event: Event): void {
    if (this.overlay()) event.preventDefault();
    this.commitTypedText();
    this.close();
  }

  protected onBlur({ relatedTarget }: FocusEvent): void {
    // In the panel, the typed date can still be changed or cancelled.
    if (this.overlay()?.overlayElement.contains(relatedTarget as Node | null)) return;
    this.commitTypedText();
    this.close();
  }

  private commitEntry(): void {
    if (this.entered()) this.commit(this.draft());
    else this.commitTypedText();
  }

  /** Focuses the field first: afterwards, the focus would open the panel again. */
  private closeToField(): void {
    this.field().nativeElement.focus();
    this.close();
  }

  private close(): void {
    const overlay = this.overlay();
    if (!overlay) return;
    this.overlay.set(undefined);
    overlay.dispose();
    this.dateTimePickerClosed.emit(this.defaultValue());
  }

  /** Leaves wrong text in the field for the user to correct, and an emptied field unless it is optional. */
  private commitTypedText(): void {
    const typed = this.field().nativeElement.value;
    // Reading unchanged text would lose the seconds, and which of a repeated hour is meant.
    if (typed === this.text()) return this.showValue();
    const date = this.typedDate();
    if (date || (this.optional() && !typed.trim())) return this.commit(date);
    this.isRefused = true;
    this.isWrong.set(true);
  }

  /** Takes a refused date once the limits have moved and allow it. */
  private retryWrongText(): void {
    if (!this.isRefused || !this.typedDate()) return;
    this.commitTypedText();
    this.dateTimePickerClosed.emit(this.defaultValue());
  }

  private showValue(): void {
    this.field().nativeElement.value = this.text();
    this.isRefused = false;
    this.isWrong.set(false);
  }

  private typedDate(): Date | null {
    const date = this.adapter().parse(this.field().nativeElement.value, this.defaultValue());
    const unit = this.pickerType() === 'calendar' ? 'day' : 'minute';
    return date && isWithin(date, this.limits(), unit) ? clamp(date, this.limits()) : null;
  }
}
