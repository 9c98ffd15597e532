export { PdfViewerComponent } from '../viewer/pdf-viewer.component';
