import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  input,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { sleep } from '@base/sleep';
import type { Chat } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';
import { IconComponent } from '@kit/icon/icon.component';
import { LoaderComponent } from '@kit/spinner/loader.component';
import { TranslatePipe } from '@ngx-translate/core';
import { DownloadService } from '../download/download.service';

/** What `assets/html/pdf-viewer/viewer.js` understands. */
enum PdfViewerMessageType {
  Styles = 'styles',
  Scripts = 'scripts',
  WorkerScript = 'workerScript',
  BlobData = 'blobData',
}

/** What that page reports. `id` names the document that is meant. */
interface PageMessage {
  type?: 'ready' | 'loaded' | 'error' | 'escape';
  id?: number;
  message?: string;
}

/** In the order in which the page needs them. */
const RENDERER_FILES: [PdfViewerMessageType, string][] = [
  [PdfViewerMessageType.Styles, 'pdf_viewer.css'],
  [PdfViewerMessageType.Scripts, 'pdf.min.mjs'],
  [PdfViewerMessageType.Scripts, 'pdf_viewer.mjs'],
  [PdfViewerMessageType.WorkerScript, 'pdf.worker.min.mjs'],
];

const FRAME_TIMEOUT_MS = 20_000;

async function fetchOk(address: string, signal?: AbortSignal): Promise<Response> {
  const response = await fetch(address, { signal });
  if (!response.ok) throw new Error(`${address} answered with status ${response.status}`);
  return response;
}

/** Shows a PDF in a sandboxed frame, so that a hostile document reaches nothing of the client. */
@Component({
  selector: 'app-pdf-viewer',
  imports: [IconComponent, LoaderComponent, TranslatePipe],
  template: `
    <iframe
      #frame
      src="assets/html/pdf-viewer/index.html"
      sandbox="allow-scripts"
      [title]="file()?.name ?? ('shared.globals.typeRefs.pdf' | translate)"
      [class.covered]="status() !== 'shown'"
    ></iframe>
    @if (status() === 'failed') {
      <div class="error" role="alert">
        <app-icon icon="error" />
        <p>{{ 'shared.components.pdfViewer.error' | translate }}</p>
      </div>
    } @else if (status() === 'loading') {
      <app-loader [showBar]="file()?.encrypted" [progress]="progress() * 100" />
    }
  `,
  styles: `
    :host {
      position: relative;
      display: block;
      width: 100%;
      max-width: 850px;
      height: 100%;
      margin-inline: auto;
    }

    iframe {
      display: block;
      width: 100%;
      height: 100%;
      border: 0;
      color-scheme: light;
    }

    /* Not "visibility": a hidden frame is not drawn, and so would never report its pages. */
    .covered {
      opacity: 0;
      pointer-events: none;
    }

    .error {
      position: absolute;
      inset: 0;
      display: grid;
      place-content: center;
      justify-items: center;
      gap: var(--space-4);
      color: var(--text-soft);
      text-align: center;
    }

    .error p {
      max-width: 400px;
    }

    app-icon {
      width: 48px;
      height: 48px;
    }

    app-loader {
      background: none;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '(window:message)': 'windowMessageListener($event)' },
})
export class PdfViewerComponent {
  readonly file = input<CloudFile | null>();
  readonly chat = input<Chat | null>();
  /** The address of a PDF that ships with the client, in place of a file. */
  readonly localPdfPath = input<string | null>();
  private readonly downloads = inject(DownloadService);
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  protected readonly status = signal<'loading' | 'shown' | 'failed'>('loading');
  protected readonly progress = signal(0);
  private readonly frame = viewChild.required<ElementRef<HTMLIFrameElement>>('frame');
  private readonly source = computed(() => this.localPdfPath() || this.file());
  private frameReportsReady!: () => void;
  private readonly isFrameReady = new Promise<void>((resolve) => (this.frameReportsReady = resolve));
  private delivery?: Promise<void>;
  private documentId = 0;

  constructor() {
    effect((onCleanup) => {
      const source = this.source();
      const aborter = new AbortController();
      onCleanup(() => aborter.abort());
      if (source) untracked(() => void this.show(source, aborter.signal));
    });
  }

  protected windowMessageListener({ source, data }: MessageEvent<PageMessage | null>): void {
    if (source !== this.frame().nativeElement.contentWindow || !data) return;
    if (data.type === 'ready') this.frameReportsReady();
    // Keys pressed in the frame do not reach the dialog around it.
    else if (data.type === 'escape')
      this.host.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
    else if (data.id !== this.documentId) return;
    else if (data.type === 'loaded') this.status.set('shown');
    else if (data.type === 'error') this.fail(data.message);
  }

  private async show(source: string | CloudFile, signal: AbortSignal): Promise<void> {
    const id = ++this.documentId;
    this.status.set('loading');
    this.progress.set(0);
    try {
      const [data] = await Promise.all([this.read(source, signal), this.deliverRenderer()]);
      if (!signal.aborted) this.post({ type: PdfViewerMessageType.BlobData, id, data }, [data]);
    } catch (error) {
      if (!signal.aborted) this.fail(error);
    }
  }

  private async read(source: string | CloudFile, signal: AbortSignal): Promise<ArrayBuffer> {
    if (typeof source === 'string') return (await fetchOk(source, signal)).arrayBuffer();
    if (!source.downloadUrl && source.nativeFileObject) return source.nativeFileObject.arrayBuffer();
    const content = await this.downloads.safeUrlForFileInChat(
      source,
      this.chat(),
      ({ value }) => this.progress.set(value),
      signal,
    );
    if (!content) throw new Error("The file's key is missing.");
    return content.blob.arrayBuffer();
  }

  /** Once for all documents; after a failure the next document tries again. */
  private deliverRenderer(): Promise<void> {
    const read = async (name: string) => (await fetchOk(`assets/pdf/${name}`)).text();
    const isReady = () =>
      Promise.race([
        this.isFrameReady,
        sleep(FRAME_TIMEOUT_MS).then(() => Promise.reject(new Error('The frame did not start.'))),
      ]);
    return (this.delivery ??= Promise.all([
      Promise.all(RENDERER_FILES.map(([, name]) => read(name))),
      isReady(),
    ]).then(
      ([texts]) => RENDERER_FILES.forEach(([type], at) => this.post({ type, data: texts[at] })),
      (error: unknown) => {
        this.delivery = undefined;
        throw error;
      },
    ));
  }

  /** The sandboxed page has no origin that could be named. */
  private post(message: object, transfer: Transferable[] = []): void {
    this.frame().nativeElement.contentWindow?.postMessage(message, '*', transfer);
  }

  private fail(error: unknown): void {
    console.error('[ERROR] PdfViewerComponent the document cannot be shown: ', error);
    this.status.set('failed');
  }
}
