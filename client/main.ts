import { Component, provideZonelessChangeDetection } from '@angular/core';
import { bootstrapApplication } from '@angular/platform-browser';

@Component({ selector: 'app-root', template: '' })
class AppComponent {}

void bootstrapApplication(AppComponent, { providers: [provideZonelessChangeDetection()] });
