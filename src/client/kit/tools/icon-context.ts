/** The style of all line icons, which each window's root provides. Icons are hidden from screen readers unless they have a label. */
export const ICON_CONTEXT_VALUE = { size: 16, strokeWidth: 1.5, absoluteStrokeWidth: true } as const
