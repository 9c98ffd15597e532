import { HttpClient } from '@angular/common/http';
import { inject, Injectable } from '@angular/core';
import { catchError, map, type Observable, of, timeout } from 'rxjs';

const TIME_LIMIT_MS = 20_000;

/** Finds out whether a messaging server answers at an address. */
@Injectable({ providedIn: 'root' })
export class ConnectionService {
  private readonly http = inject(HttpClient);

  /** One answer, never a failure. No part of the session goes along: the address may be anybody's. */
  check(address: string): Observable<boolean> {
    const headers = { 'Content-Type': 'application/x-www-form-urlencoded' };
    return this.http.post<{ status?: { value?: unknown } } | null>(address, '', { headers }).pipe(
      timeout(TIME_LIMIT_MS),
      map((answer) => answer?.status?.value === 'OK'),
      catchError(() => of(false)),
    );
  }
}
