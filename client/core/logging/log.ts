export type ComponentLog = Record<string, unknown>;

/** The last instance of each class that can describe its state for support, by name. */
export const componentRegistry = new Map<string, () => Promise<ComponentLog>>();

/** Marks a class's `getLog`: the log export then carries what it answers, under `name`. */
export function LOG(name: string) {
  return function <Instance extends object>(
    getLog: (this: Instance) => Promise<ComponentLog>,
    context: ClassMethodDecoratorContext<Instance, (this: Instance) => Promise<ComponentLog>>,
  ): void {
    context.addInitializer(function () {
      componentRegistry.set(name, () => getLog.call(this));
    });
  };
}
