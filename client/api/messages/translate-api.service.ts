import { Injectable } from '@angular/core';
import type { ApiError } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import type { Observable } from 'rxjs';

@Injectable({ providedIn: 'root' })
export class TranslateServiceApi extends BaseApiService {
  /** A text in the user's own language; null when the server has no translation. */
  translate(text: string): Observable<string | null | ApiError> {
    return this.call(
      '/translate/auto',
      { text, language: this.session.userLanguage },
      (p): string | null => p.translation || null,
      { log: ['translation'] },
    );
  }
}
