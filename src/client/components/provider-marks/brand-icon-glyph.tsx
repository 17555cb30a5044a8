import type { ComponentProps } from 'react'

/** The app's own mark with a quarter of its box left empty around it. */
export const BrandIconGlyph = ({ size, ...props }: ComponentProps<'svg'> & { size?: number | string }) => (
  <svg aria-hidden fill="currentColor" height={size} viewBox="0 0 520 520" width={size} {...props}>
    <path d="M159 71h204a88 88 0 0 1 88 88v204a88 88 0 0 1-88 88H159a88 88 0 0 1-88-88V159a88 88 0 0 1 88-88ZM380 141H260A119 119 0 0 0 141 260v120h120a119 119 0 0 0 119-119Z" />
  </svg>
)
