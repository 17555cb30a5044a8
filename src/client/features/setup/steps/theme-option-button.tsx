/*
 * Draws one theme choice as a radio button with a small picture of the app. The picture takes its
 * colours from a theme class of its own, so light and dark can be shown side by side whatever the
 * app uses. Its lines use their widths as React keys, so the widths in one list must differ.
 */
import { cn } from '../../../kit/tools/cn.ts'
import type { Theme } from '../../../common/base/initial-theme.ts'

type ThemeOptionButtonProps = { isSelected: boolean; label: string; onSelect: () => void; value: Theme }

/**
 * Only the selected option is in the tab order, so a group needs one selected option to be
 * reachable with Tab. 'system' starts from the light picture and lays the dark one over it,
 * clipped to the triangle below the diagonal from top right to bottom left; the upper left stays
 * light.
 */
export const ThemeOptionButton = ({ isSelected, label, onSelect, value }: ThemeOptionButtonProps) => (
  <button
    aria-checked={isSelected}
    className={cn('group grid justify-items-center gap-2 text-sm outline-none', isSelected ? 'font-medium' : 'text-muted-foreground')}
    onClick={onSelect}
    role="radio"
    tabIndex={isSelected ? 0 : -1}
    type="button"
  >
    <span
      className={cn(
        'relative block h-26 w-40 overflow-hidden rounded-xl bg-card shadow-sm group-focus-visible:outline-3 group-focus-visible:outline-offset-4 group-focus-visible:outline-ring/50',
        isSelected && 'ring-2 ring-brand ring-offset-2 ring-offset-shell',
      )}
    >
      <AppPicture theme={value === 'dark' ? 'dark' : 'light'} />
      {value === 'system' && (
        <span className="absolute inset-0 [clip-path:polygon(100%_0,100%_100%,0_100%)]">
          <AppPicture theme="dark" />
        </span>
      )}
    </span>
    {label}
  </button>
)

/** A small picture of the app's window, with its frame, the chats and a reply. Its class sets the colours of its own theme. */
const AppPicture = ({ theme }: { theme: 'dark' | 'light' }) => (
  <span className={cn(theme, 'absolute inset-0 block bg-shell')}>
    <i className="absolute top-3 left-2.5 size-3 rounded-[4px] bg-brand-ink" />
    {[20, 28, 24].map((width, index) => (
      <i className="absolute left-2.5 h-1 rounded-full bg-muted-foreground/40" key={width} style={{ top: 26 + index * 9, width }} />
    ))}
    <span className="absolute top-3 right-0 bottom-0 left-12 rounded-tl-lg bg-background shadow-sm">
      <i className="absolute top-3 right-3 h-3 w-11 rounded-sm bg-bubble" />
      {[70, 82, 54].map((width, index) => (
        <i className="absolute left-3 h-1 rounded-full bg-foreground/30" key={width} style={{ top: 24 + index * 8, width }} />
      ))}
      <i className="absolute right-3 bottom-3 left-3 h-4 rounded-md bg-card shadow-sm" />
    </span>
  </span>
)
