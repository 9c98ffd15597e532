// Runs before the client: what must work even if the client itself does not start.
(() => {
  const page = document.documentElement;
  const theme =
    localStorage.getItem('startTheme') ??
    (matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'default');
  page.className = `theme--${theme}`;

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
