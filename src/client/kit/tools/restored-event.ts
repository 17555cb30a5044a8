/**
 * Tells a scrolling element that it has been restored to the position at which its reader left it, in another window or at the last launch.
 */
export const RESTORED_EVENT = 'view-restored'
