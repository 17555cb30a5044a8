/** Whether the system reports what programs change. Tried once, by a command in the sandbox. */
export const reportsChanges = async (): Promise<boolean> => false
