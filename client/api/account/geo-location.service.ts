/*
 * Asks the server for a location and reads it into a GeoLocation.
 */
import { Injectable } from '@angular/core';
import { GeoLocation } from '@core/models/chats/message';
import { model } from '@core/models/reading';
import type { ApiError } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import type { Observable } from 'rxjs';

@Injectable({ providedIn: 'root' })
export class GeoLocationService extends BaseApiService {
  /** Where the server believes this client to be. */
  getLocation(): Observable<GeoLocation | null | ApiError> {
    // The location is not wrapped in "required", so an answer without one gives null and not an
    // ApiError.
    return this.call('/location/get', {}, (p) => model(GeoLocation, p.location));
  }
}
