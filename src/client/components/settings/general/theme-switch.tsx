/*
 * Draws the color scheme as three tabs. The theme provider holds the choice: the selected tab is
 * read from it and a pick is handed back to it, so nothing is kept here.
 */
import { Monitor, Moon, Sun } from 'lucide-react'
import type { Theme } from '../../../lib/initial-theme.ts'
import { useTheme } from '../../theme-provider.tsx'
import { Tabs, TabsList, TabsTrigger } from '../../ui/tabs.tsx'

/**
 * `as const` keeps each `theme` a literal instead of a plain string. The tabs follow this order.
 */
const CHOICES = [
  { Icon: Monitor, label: 'System', theme: 'system' },
  { Icon: Sun, label: 'Light', theme: 'light' },
  { Icon: Moon, label: 'Dark', theme: 'dark' },
] as const

/** The color scheme: the computer's own, or one of ours. */
export function ThemeSwitch() {
  const { setTheme, theme } = useTheme()
  return (
    <Tabs onValueChange={(value: Theme) => setTheme(value)} value={theme}>
      <TabsList aria-label="Theme">
        {CHOICES.map(({ Icon, label, theme: value }) => (
          <TabsTrigger key={value} value={value}>
            <Icon className="@max-[22rem]:hidden" size={14} />
            {label}
          </TabsTrigger>
        ))}
      </TabsList>
    </Tabs>
  )
}
