/** The paths in addition to those to which browsers return. */
export const LANDING_PATHS = {
  landed: '/auth/landed',
  open: '/auth/open',
  preview: '/auth/preview',
  style: '/auth/landing.css',
  icon: '/auth/mark.svg',
} as const
