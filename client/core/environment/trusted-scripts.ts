interface TrustedTypes {
  createPolicy(
    name: string,
    rules: {
      createScriptURL(address: string): string | null;
      createHTML(markup: string, type: string, place: string): string | null;
    },
  ): unknown;
}

/**
 * Workers and imported scripts may only come from where the page comes from. Markup may only become a document that is
 * never shown, where nothing of it runs: the text editor reads what is pasted there. The browser refuses all else.
 */
const { trustedTypes } = window as { trustedTypes?: TrustedTypes };
trustedTypes?.createPolicy('default', {
  createScriptURL: (address) =>
    new URL(address, document.baseURI).origin === location.origin ? address : null,
  createHTML: (markup, _type, place) =>
    markup === '' || place === 'DOMParser parseFromString' ? markup : null,
});
