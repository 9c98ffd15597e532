export { DecryptPreviewPipe } from '../previews/decrypt-preview.pipe';
export { SourceUrlLoaderFileDirective } from '../previews/source-url-loader-file.directive';
