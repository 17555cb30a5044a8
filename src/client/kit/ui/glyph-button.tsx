/*
 * Draws the app's logo and a button that carries it. The glyph fills its path with currentColor,
 * so it follows the text colour around it, and it is hidden from screen readers.
 */
import type { ComponentProps } from 'react'
import { cn } from '../tools/cn.ts'
import { TESSELWICK_MARK_PATH } from '../../../shared/app-mark.ts'

/** The app's logo in the text colour. */
export const TesselwickGlyph = ({ className, size }: { className?: string; size?: number | string }) => (
  <svg aria-hidden className={className} fill="none" height={size} viewBox="0 0 72 72" width={size}>
    <path d={TESSELWICK_MARK_PATH} fill="currentColor" />
  </svg>
)

/** A button that asks the app for something. It has the app's logo before its text. */
export function GlyphButton({ children, className, size = 'md', ...props }: ComponentProps<'button'> & { size?: 'sm' | 'md' }) {
  // The caller's props come after the type, so they can change it, while className is merged in
  // afterwards. Size "md" gives the h-9 button a 16 pixel logo, and "sm" gives the h-8 one 14.
  // Only the text is cut when space is short, as the logo may not shrink.
  return (
    <button
      type="button"
      {...props}
      className={cn(
        'inline-flex max-w-full items-center gap-1.5 rounded-md border border-border bg-card font-medium shadow-sm-soft transition-colors select-none',
        'hover:bg-[color-mix(in_oklab,var(--card),var(--foreground)_4%)] disabled:pointer-events-none disabled:opacity-50',
        size === 'md' ? 'h-9 px-3.5 text-sm' : 'h-8 px-3 text-xs',
        className,
      )}
    >
      <TesselwickGlyph className="shrink-0 text-brand-ink" size={size === 'md' ? 16 : 14} />
      <span className="truncate">{children}</span>
    </button>
  )
}
