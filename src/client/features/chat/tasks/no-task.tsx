/**
 * Renders a fixed message for an address without a task.
 */
export const NoTask = () => <p className="p-6 text-sm text-muted-foreground">No task at that address.</p>
