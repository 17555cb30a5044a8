/*
 * Draws a button that flips between dark and light, with a tooltip that also names the shortcut
 * for following the system again.
 */
import { Monitor, Moon, Sun } from 'lucide-react'
import { isMacOS } from '../../../shared/os-conventions.ts'
import { resolveAccelerator, WINDOW_SHORTCUTS } from '../../../shared/shortcuts.ts'
import { formatAcceleratorText } from '../../lib/format-accelerator.ts'
import { useTheme } from '../theme-provider.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../ui/tooltip.tsx'
import { CELL_CLASS } from './cells.tsx'

const TOOLTIP_MS = 300
const GLYPHS = { dark: Moon, light: Sun, system: Monitor }

/**
 * A function, so that the platform is asked at render and not while the module loads.
 */
const systemChord = () => formatAcceleratorText(resolveAccelerator(WINDOW_SHORTCUTS.themeSystem.accelerator, isMacOS()))

/** The other theme, at a press. A window that followed the system follows it no longer. */
export function ThemeToggle() {
  const { resolvedTheme, setTheme, theme } = useTheme()
  // Goes by what is on screen, not by the setting: with `theme` on system and a dark desktop, a
  // press sets light, while the glyph is the monitor and not the moon.
  const next = resolvedTheme === 'dark' ? 'light' : 'dark'
  const Glyph = GLYPHS[theme === 'system' ? 'system' : resolvedTheme]
  return (
    <Tooltip delayDuration={TOOLTIP_MS}>
      <TooltipTrigger asChild>
        <button aria-label={`Switch to ${next} theme`} className={CELL_CLASS} onClick={() => setTheme(next)} type="button">
          <Glyph size={13} />
        </button>
      </TooltipTrigger>
      <TooltipContent side="top">
        <span>
          Switch to {next} <span className="opacity-65">{systemChord()} for system</span>
        </span>
      </TooltipContent>
    </Tooltip>
  )
}
