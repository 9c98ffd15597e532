import { Pipe, type PipeTransform } from '@angular/core';

import { displayText } from '@base/text/display-text';

/** For what other people wrote: a description, a status, a channel's terms. */
@Pipe({ name: 'displayText' })
export class DisplayTextPipe implements PipeTransform {
  transform(text: string | null | undefined, maxLength?: number): string {
    return displayText(text ?? '', maxLength);
  }
}
