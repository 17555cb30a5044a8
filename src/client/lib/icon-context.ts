/** How every line icon is drawn; each window's root provides it. Icons are hidden from screen readers unless they carry a name. */
export const ICON_CONTEXT_VALUE = { size: 16, strokeWidth: 1.5, absoluteStrokeWidth: true } as const
