// Runs before the client: what must work even if the client itself does not start.
(() => {
  // A browser that may keep no site data throws at the mere mention of its stores. The client then lives in memory.
  const inMemory = {
    getItem(name) {
      return Object.hasOwn(this, name) ? this[name] : null;
    },
    setItem(name, text) {
      this[name] = String(text);
    },
    removeItem(name) {
      delete this[name];
    },
    clear() {
      for (const name of Object.keys(this)) delete this[name];
    },
  };
  for (const name of ['localStorage', 'sessionStorage']) {
    try {
      void window[name].length;
    } catch {
      Object.defineProperty(window, name, { value: Object.create(inMemory) });
    }
  }

  const page = document.documentElement;
  const theme =
    localStorage.getItem('startTheme') ??
    (matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'default');
  page.className = `theme--${theme}`;

  // The client would ask for the signed-in screens only once it runs. The build names their file.
  const { signedIn } = document.currentScript.dataset;
  if (signedIn && [localStorage, sessionStorage].some((store) => store.getItem('__ENC__clientSecret')))
    document.head.append(
      Object.assign(document.createElement('link'), { rel: 'preload', as: 'script', href: signedIn }),
    );

  const shell = window.ShellBridge;

  if (shell?.log) {
    const log = console.log.bind(console);
    console.log = (...args) => {
      try {
        shell.log(args[0]);
      } catch {
        shell.log("[ERROR] object couldn't be serialized for IPC message.");
      }
      log(...args);
    };
  }

  /** Back to a first start. The databases of keys and chats stay: they are useless without the key in "BaseDB". */
  const repair = async () => {
    const deletions = ['BaseDB', 'LogDB'].map(
      (name) =>
        new Promise((resolve) => {
          const request = indexedDB.deleteDatabase(name);
          request.onsuccess = request.onerror = resolve;
        }),
    );
    const patience = new Promise((resolve) => setTimeout(resolve, 1000));
    await Promise.race([Promise.all(deletions), patience]);
    // Cleared last, as the client still writes until the page goes.
    localStorage.clear();
    sessionStorage.clear();
    shell?.signalLogout?.();
    window.caches?.keys().then((names) => names.forEach((name) => caches.delete(name)));
    location.reload();
  };

  document.addEventListener('keydown', (event) => {
    // Key codes, because the letter on the key depends on the keyboard's language.
    const { keyCode, ctrlKey, shiftKey } = event;
    if (keyCode === 82 && ctrlKey && shiftKey) {
      event.preventDefault();
      void repair();
    } else if ((keyCode === 82 && ctrlKey) || (keyCode === 116 && shell)) {
      event.preventDefault();
      location.reload();
    } else if (keyCode === 123) {
      shell?.toggleDevTools?.();
    }
  });
})();
