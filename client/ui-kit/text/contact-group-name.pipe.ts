import { Pipe, type PipeTransform } from '@angular/core';

/** Short text for the picture of a contact group: its first emoji at the start, else its first two characters. */
@Pipe({ name: 'contactGroupName' })
export class ContactGroupNamePipe implements PipeTransform {
  transform(name: string | null | undefined): string | undefined {
    if (!name) return undefined;
    const emoji = /\p{Emoji_Presentation}/u.exec(name);
    if (emoji?.index === 0) return emoji[0];
    return name.slice(0, emoji?.index === 1 ? 1 : 2).toUpperCase();
  }
}
