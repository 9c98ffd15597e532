export { ExportComponent } from '../export/export.component';
