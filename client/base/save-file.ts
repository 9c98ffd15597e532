/** Hands data to the user as a file. Yields the address of the download. */
export function saveAsFile(data: Blob, name: string): string {
  const address = URL.createObjectURL(data);
  const link = Object.assign(document.createElement('a'), { href: address, download: name });
  link.click();
  // The browser reads the data after the click.
  setTimeout(() => URL.revokeObjectURL(address), 60_000);
  return address;
}
