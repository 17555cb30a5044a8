/** A guest begins at this address followed by its id: the main process knows it by that, whatever else the page holds. */
export const GUEST_ADDRESS = 'about:blank#guest-'
