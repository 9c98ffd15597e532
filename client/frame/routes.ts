import type { Routes } from '@angular/router';

/** The gallery of the kit; production builds leave it out. */
const developmentRoutes: Routes = ngDevMode
  ? [
      {
        path: 'kit',
        loadComponent: () => import('@kit/gallery/gallery.component').then((m) => m.GalleryComponent),
      },
    ]
  : [];

export const appRoutes: Routes = [...developmentRoutes];
