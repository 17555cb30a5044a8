/** Tells an element that scrolls that it stands where its reader left it, in another window or at the last launch. */
export const RESTORED_EVENT = 'view-restored'
