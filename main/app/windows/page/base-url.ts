/** The one page that every window loads, as a path below the interface's root; screens are told apart by the fragment. */
export const createBaseURL = (fragment = ''): string => (fragment ? `/#${fragment.replace(/^#/, '')}` : '/')
