/** A guest begins at this address followed by its id. By that, the main process recognises the guest, whatever else the page contains. */
export const GUEST_ADDRESS = 'about:blank#guest-'
