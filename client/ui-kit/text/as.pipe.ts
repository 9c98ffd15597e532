import { Pipe, type PipeTransform } from '@angular/core';

/** Tells a template the type of a value: "row | as: User". */
@Pipe({ name: 'as' })
export class AsPipe implements PipeTransform {
  transform<T>(value: unknown, _type: (abstract new (...parameters: any[]) => T) | T): T {
    return value as T;
  }
}
