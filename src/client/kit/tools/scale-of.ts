/** The ratio of lengths on screen to lengths in the layout, which is the window's zoom. */
export const scaleOf = (element: HTMLElement): number => element.getBoundingClientRect().width / element.offsetWidth || 1
