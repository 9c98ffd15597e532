export { GlobalDownloadProgressComponent } from '../transfer-panel/global-download-progress.component';
