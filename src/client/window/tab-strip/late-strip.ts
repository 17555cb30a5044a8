import { late } from '../../kit/ui/late.tsx'

// What a strip of tabs shows once the pointer is there.

export const StripTooltip = late(async () => (await import('./strip-tooltip.tsx')).StripTooltip)
export const TabMenuAtPoint = late(async () => (await import('./tab-menu-items.tsx')).TabMenuAtPoint)
