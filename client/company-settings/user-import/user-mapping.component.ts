/*
 * Shows one select box per column of the list and writes each answer back into the mapping it
 * shares with its parent. The choices combine the fixed field types, identified by strings, with
 * the organisation's own attributes, identified by numeric ids. Errors and completeness are not
 * stored but worked out from the current mapping, so one answer can change the messages of other
 * columns too. After the first render, the focus goes to the first column with an error.
 */
import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  ElementRef,
  inject,
  input,
  model,
} from '@angular/core';
import type { CompanyUserAttribute } from '@core/models/people/user-attribute';
import { CsvFields } from '@core/models/people/user-import';
import { AlertComponent } from '@kit/panels/alert.component';
import { type Option, SelectBoxComponent } from '@kit/selection/select-box.component';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import { type ColumnMapping, errorOfColumn, hasMandatoryFields } from './list/column-mapping';

/**
 * The const assertion keeps the literal key type instead of widening it to string.
 */
const labelOf = (type: CsvFields) =>
  `dashboard.companySettings.user.wizard.import.csvMapping.fields.${type}` as const;

/** Lets the administrator say what each column of a list holds. */
@Component({
  selector: 'app-user-mapping',
  imports: [AlertComponent, SelectBoxComponent, TranslatePipe],
  template: `
    @for (column of mapping(); track $index) {
      @let error = errorOf($index);
      <div class="column">
        <span class="position">{{ $index + 1 }}</span>
        <bdi class="cut" [title]="column.name">{{ column.name }}</bdi>
        <app-select-box
          placeholder="dashboard.companySetting.user.wizard.import.modal.fieldError.empty"
          [label]="column.name"
          [options]="options()"
          [value]="column.attribute?.id ?? column.type"
          (valueChange)="onValueChanged($index, $event)"
        />
        @if (error === 'unique') {
          @let fieldName = column.attribute?.name ?? (labelOf(column.type!) | translate);
          <p role="alert">
            {{
              'dashboard.companySetting.user.wizard.import.modal.fieldError.unique' | translate: { fieldName }
            }}
          </p>
        }
      </div>
    }
    @if (!isComplete()) {
      <app-alert type="danger">{{
        'dashboard.companySetting.user.wizard.import.modal.error.mandatoryFields' | translate
      }}</app-alert>
    }
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-2);
      margin-block-start: var(--space-4);
      white-space: normal;
    }

    .column {
      display: grid;
      grid-template-columns: 24px minmax(0, 2fr) minmax(0, 3fr);
      align-items: center;
      gap: var(--space-1) var(--space-2);
      color: var(--text);
    }

    bdi {
      justify-self: start;
      max-width: 100%;
    }

    .position {
      color: var(--text-faint);
    }

    p {
      grid-column: 3;
      color: var(--danger);
      font: var(--type-note);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserMappingComponent {
  /**
   * Two-way bound and replaced as a whole on each change; the position in it identifies a column,
   * since names may repeat.
   */
  readonly mapping = model.required<ColumnMapping>();
  readonly attributes = input.required<readonly CompanyUserAttribute[]>();
  private readonly translations = inject(TranslateService);

  protected readonly labelOf = labelOf;
  protected readonly isComplete = computed(() => hasMandatoryFields(this.mapping()));
  /**
   * The Attribute type is left out as a choice of its own, because picking an attribute implies
   * it. Fixed fields carry a translation key as text, attributes a finished one: id 7 named Site
   * becomes value 7 with the text Site, followed by the translated kind in brackets.
   */
  protected readonly options = computed((): Option<CsvFields | number>[] => {
    const kind = this.translations.instant(labelOf(CsvFields.Attribute)) as string;
    return [
      ...Object.values(CsvFields)
        .filter((type) => type !== CsvFields.Attribute)
        .map((type) => ({ value: type, text: labelOf(type) })),
      ...this.attributes().map(({ id, name }) => ({ value: id, text: `${name} (${kind})` })),
    ];
  });

  constructor() {
    // Fetched here because inject works only in an injection context, which the later render
    // callback is not.
    const element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    // In a long list, the column that still needs an answer may be out of sight.
    afterNextRender(() => {
      // Relies on each select box rendering exactly one input, so that input and column indexes
      // agree. Without an error findIndex gives -1, the lookup yields undefined and the focus
      // stays where it is.
      const open = this.mapping().findIndex((_, index) => this.errorOf(index));
      element.querySelectorAll('input')[open]?.focus();
    });
  }

  /**
   * Passes the whole mapping, because an error such as 'unique' depends on the other columns as
   * well.
   */
  protected errorOf(index: number) {
    return errorOfColumn(this.mapping(), index);
  }

  /** A number is the id of an attribute. */
  protected onValueChanged(index: number, value: CsvFields | number): void {
    // Stays undefined for a fixed field, whose string value equals no numeric id. This also clears
    // the attribute left from an earlier choice.
    const attribute = this.attributes().find(({ id }) => id === value);
    const type = typeof value === 'number' ? CsvFields.Attribute : value;
    // The with call copies the array, so the signal sees a new reference and dependants update.
    // Choosing 7 in column 0 stores the type Attribute and attribute 7 there, keeps the column's
    // name and leaves the other entries alone.
    this.mapping.update((mapping) => mapping.with(index, { name: mapping[index].name, type, attribute }));
  }
}
