import type { Routes } from '@angular/router';
import { CloudPageComponent } from './storage/cloud-page.component';

/** Everything below "/cloud". */
export const cloudRoutes: Routes = [{ path: '', component: CloudPageComponent }];
