export { ExportUserRegistrationComponent } from '../registration-letters/export-user-registration.component';
