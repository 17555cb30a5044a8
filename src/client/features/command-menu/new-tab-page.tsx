import { useInbox } from '../chat/inbox.ts'
import { ItemContent } from './command-menu-list.tsx'
import { useRecentGroups } from './use-command-menu-rows.tsx'

/** What was opened last, as part of a new tab. Whatever is chosen replaces the tab. */
export function NewTabPage() {
  const groups = useRecentGroups(useInbox().isOpen)
  return (
    // The words stand exactly under those of the message box.
    <div className="@container px-1.25 text-sm">
      <div className="grid gap-x-4 gap-y-3 @lg:auto-cols-fr @lg:grid-flow-col">
        {groups.map(({ items, label }) => (
          <section aria-label={label} className="min-w-0" key={label}>
            <h2 className="px-2 pb-1 text-xs font-medium text-muted-foreground">{label}</h2>
            <ul>
              {items.map((item) => (
                <li key={item.id}>
                  <button
                    className="flex h-7.5 w-full min-w-0 items-center gap-2 rounded-sm px-2 text-left select-none hover:bg-accent [&_svg]:shrink-0 [&>svg]:text-muted-foreground"
                    onClick={item.run}
                    type="button"
                  >
                    <ItemContent item={item} />
                  </button>
                </li>
              ))}
            </ul>
          </section>
        ))}
      </div>
    </div>
  )
}
