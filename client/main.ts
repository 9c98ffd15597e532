import '@core/environment/trusted-scripts';
import { provideHttpClient, withInterceptors } from '@angular/common/http';
import { provideZonelessChangeDetection } from '@angular/core';
import { bootstrapApplication } from '@angular/platform-browser';
import { provideRouter, withComponentInputBinding, withHashLocation } from '@angular/router';
import { UsersService } from '@api/users.service';
import { onlineStatusInterceptor, OnlineUsersSource } from '@core/services/online-status.service';
import { provideCoreStart } from '@core/start';
import { provideAppStore } from '@core/store/app-state';
import { AppComponent } from '@frame/app.component';
import { appRoutes } from '@frame/routes';
import { provideMessaging } from '@messaging/provide-messaging';

bootstrapApplication(AppComponent, {
  providers: [
    provideZonelessChangeDetection(),
    provideHttpClient(withInterceptors([onlineStatusInterceptor])),
    provideRouter(appRoutes, withHashLocation(), withComponentInputBinding()),
    provideAppStore(),
    { provide: OnlineUsersSource, useExisting: UsersService },
    provideCoreStart(),
    provideMessaging(),
  ],
}).catch((error: unknown) => console.log(error));
