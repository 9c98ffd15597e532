/** Starts the service worker of a script, unless it runs already, and waits until it is active. */
export async function startServiceWorker(script: string): Promise<ServiceWorkerRegistration> {
  const registration = await navigator.serviceWorker.register(new URL(script, document.baseURI).href);
  const worker = (registration.active ?? registration.waiting ?? registration.installing)!;
  while (worker.state !== 'activated') {
    if (worker.state === 'redundant') throw new Error('The service worker could not be installed.');
    await new Promise((resolve) => worker.addEventListener('statechange', resolve, { once: true }));
  }
  return registration;
}
