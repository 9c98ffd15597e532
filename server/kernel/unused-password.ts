/** What is kept in place of a password for an outside system: this server never connects to one. */
export const withoutPassword = (password: string | undefined): string => (password ? '********' : '');
