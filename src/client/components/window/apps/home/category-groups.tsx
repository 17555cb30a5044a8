/*
 * Sorts catalogue entries into titled sections, one for each category that has any.
 */
import type { ReactNode } from 'react'
import { APP_CATEGORIES, type CatalogMark } from '../../../../../shared/apps/categories.ts'
import { TileGrid } from './tile.tsx'

/**
 * The tiles are drawn as an array, so `renderTile` has to set a key on each.
 */
type CategoryGroupsProps = { entries: readonly CatalogMark[]; renderTile: (entry: CatalogMark) => ReactNode }

/** Services under their categories, each in the order given. */
export const CategoryGroups = ({ entries, renderTile }: CategoryGroupsProps) =>
  APP_CATEGORIES.map(({ id, label }) => {
    // An entry whose category isn't in `APP_CATEGORIES` matches no section and isn't drawn.
    const own = entries.filter(({ category }) => category === id)
    return (
      own.length > 0 && (
        <section className="grid min-w-0 gap-2" key={id}>
          <h3 className="text-xs font-medium text-muted-foreground">{label}</h3>
          <TileGrid label={label}>{own.map(renderTile)}</TileGrid>
        </section>
      )
    )
  })
