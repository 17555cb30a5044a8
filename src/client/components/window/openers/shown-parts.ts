/**
 * What a window can draw so far. A thing whose part is missing is offered nowhere, and opens where it can be seen: files in the
 * computer's own programs, everything else in the tab that is up.
 */
export const SHOWN_PARTS: Readonly<{ files: boolean; panes: boolean; strip: boolean }> = { files: false, panes: false, strip: true }
