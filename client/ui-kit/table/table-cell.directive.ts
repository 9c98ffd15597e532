import { Directive, inject, input, TemplateRef } from '@angular/core';

/** `<ng-template appTableCell="status" let-data>` draws the template column of that key from a row's `data`. */
@Directive({ selector: '[appTableCell]' })
export class TableCellDirective {
  readonly appTableCell = input.required<string>();
  readonly template = inject<TemplateRef<{ $implicit: any }>>(TemplateRef);
}
