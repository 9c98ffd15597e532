/** Gives up on an operation that shows no progress. */
export class WatchDog {
  private timeout?: NodeJS.Timeout;

  constructor(
    private readonly timeoutTime: number,
    private readonly onTimeout: () => void,
  ) {}

  start(): void {
    this.stop();
    this.timeout = setTimeout(this.onTimeout, this.timeoutTime);
  }

  refresh(): void {
    this.timeout?.refresh();
  }

  stop(): void {
    clearTimeout(this.timeout);
    this.timeout = undefined;
  }
}
