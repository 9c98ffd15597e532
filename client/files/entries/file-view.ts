export { FileViewService } from '../viewer/file-view.service';
