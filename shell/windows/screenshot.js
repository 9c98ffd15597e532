// The shell closes this window once it has the pictures.
document.getElementById('record').addEventListener('click', () => window.ShellBridge.takeScreenshot());
document.getElementById('close').addEventListener('click', () => window.close());
document.addEventListener('keydown', ({ key }) => key === 'Escape' && window.close());
