// Renders PDFs inside a sandboxed frame. Its parent, PdfViewerComponent, sends the renderer and the documents.
'use strict';

// The renderer arrives in messages and runs from blob addresses. Nothing may go to another host. The policy names this
// one, because 'self' means nothing to WebKit in a sandbox.
const { origin } = location;
const policy = `default-src 'none'; script-src ${origin} blob: 'wasm-unsafe-eval'; worker-src blob:;
  style-src 'unsafe-inline'; img-src ${origin} blob: data:; font-src ${origin} blob: data:;
  connect-src ${origin} data:; base-uri 'none'; form-action 'none'`;
document.head.append(
  Object.assign(document.createElement('meta'), { httpEquiv: 'Content-Security-Policy', content: policy }),
);

const assets = new URL('../../pdf/', location.href).href;
const container = document.getElementById('container');
const tell = (message) => parent.postMessage(message, '*');
const scriptAddress = (text) => URL.createObjectURL(new Blob([text], { type: 'text/javascript' }));

/** Settles once every part of the renderer that has arrived is running. */
let setup = Promise.resolve();
let worker;
let closeDocument = () => {};
let newestId;

function addStyles(text) {
  document.head.prepend(Object.assign(document.createElement('style'), { textContent: text }));
}

/** A module worker cannot start from a blob in a sandbox, but a classic one can import the module. */
async function startWorker(text) {
  const start = `const scriptAddress = ${scriptAddress};
    addEventListener('message', ({ data }) => import(scriptAddress(data)).catch(reportError), { once: true });`;
  const port = new Worker(scriptAddress(start));
  port.postMessage(text);
  await new Promise((resolve, reject) => {
    port.addEventListener('message', resolve, { once: true });
    port.addEventListener('error', reject, { once: true });
  });
  worker = new pdfjsLib.PDFWorker({ port });
}

async function show(id, data) {
  newestId = id;
  await setup;
  if (id !== newestId) return;
  closeDocument();
  container.replaceChildren(Object.assign(document.createElement('div'), { className: 'pdfViewer' }));

  const { EventBus, PDFFindController, PDFLinkService, PDFScriptingManager, PDFViewer } = pdfjsViewer;
  const eventBus = new EventBus();
  const linkService = new PDFLinkService({ eventBus });
  // The sandbox opens no windows, so such a link would replace this page.
  linkService.externalLinkEnabled = false;
  const scriptingManager = new PDFScriptingManager({
    eventBus,
    sandboxBundleSrc: `${assets}pdf.sandbox.min.mjs`,
  });
  const aborter = new AbortController();
  const viewer = new PDFViewer({
    container,
    eventBus,
    linkService,
    scriptingManager,
    findController: new PDFFindController({ eventBus, linkService }),
    imageResourcesPath: `${assets}images/`,
    removePageBorders: true,
    // What somebody filled in here would be lost: the fields show their values, and are filled in elsewhere.
    annotationMode: pdfjsLib.AnnotationMode.ENABLE,
    abortSignal: aborter.signal,
  });
  linkService.setViewer(viewer);
  scriptingManager.setViewer(viewer);
  const fit = () => (viewer.currentScaleValue = 'page-width');
  eventBus.on('xfalayerrendered', () => {
    for (const layer of container.querySelectorAll('.xfaLayer')) layer.inert = true;
  });
  eventBus.on('pagesinit', () => {
    fit();
    addEventListener('resize', fit, { signal: aborter.signal });
    tell({ type: 'loaded', id });
  });

  const task = pdfjsLib.getDocument({
    data,
    worker,
    cMapUrl: `${assets}cmaps/`,
    cMapPacked: true,
    standardFontDataUrl: `${assets}standard_fonts/`,
    wasmUrl: `${assets}wasm/`,
    enableXfa: true,
    isEvalSupported: false,
  });
  closeDocument = () => {
    viewer.setDocument(null);
    aborter.abort();
    task.destroy();
  };
  const pdf = await task.promise;
  if (id !== newestId) return;
  viewer.setDocument(pdf);
  linkService.setDocument(pdf);
  await viewer.firstPagePromise;
}

addEventListener('message', ({ source, data: { type, id, data } }) => {
  if (source !== parent) return;
  if (type === 'styles') addStyles(data);
  else if (type === 'scripts') setup = setup.then(() => import(scriptAddress(data)));
  else if (type === 'workerScript') setup = setup.then(() => startWorker(data));
  else if (type === 'blobData')
    show(id, data).catch((error) => tell({ type: 'error', id, message: String(error) }));
});
addEventListener('keydown', ({ key }) => key === 'Escape' && tell({ type: 'escape' }));
tell({ type: 'ready' });
