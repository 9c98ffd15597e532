import { provideHttpClient, withInterceptors } from '@angular/common/http';
import { ChangeDetectionStrategy, Component, provideZonelessChangeDetection } from '@angular/core';
import { bootstrapApplication } from '@angular/platform-browser';
import { provideRouter, RouterOutlet, withComponentInputBinding, withHashLocation } from '@angular/router';
import { UsersService } from '@api/users.service';
import { onlineStatusInterceptor, OnlineUsersSource } from '@core/services/online-status.service';
import { provideCoreStart } from '@core/start';
import { provideAppStore } from '@core/store/app-state';
import { appRoutes } from '@frame/routes';

@Component({
  selector: 'app-root',
  template: '<router-outlet />',
  imports: [RouterOutlet],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
class AppComponent {}

bootstrapApplication(AppComponent, {
  providers: [
    provideZonelessChangeDetection(),
    provideHttpClient(withInterceptors([onlineStatusInterceptor])),
    provideRouter(appRoutes, withHashLocation(), withComponentInputBinding()),
    provideAppStore(),
    { provide: OnlineUsersSource, useExisting: UsersService },
    provideCoreStart(),
  ],
}).catch((error: unknown) => console.log(error));
