import type { Routes } from '@angular/router';
import { CollaboardPageComponent } from './whiteboard/collaboard-page.component';

export const collaboardRoutes: Routes = [{ path: '', component: CollaboardPageComponent }];
