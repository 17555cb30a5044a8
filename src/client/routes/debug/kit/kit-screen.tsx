/*
 * Turns a record of components into one page: each entry is drawn inside a DebugState that carries
 * the entry's key as its id. The blocks flow in one column, then two, then three as the scroller,
 * which is the size container, grows wider.
 */
import { DebugState, DebugPageScroller } from '../debug-state.tsx'
import { Buttons, FieldsAndChoices, TextAndSurfaces } from './controls.tsx'
import { Dialogs, Layout } from './dialogs.tsx'
import { Floating, Lists, Waiting } from './surfaces.tsx'
import { CardsInText, Words } from './words.tsx'

/**
 * The order here is the order on the page. `pages.ts` lists the same ids as the states of this
 * page, so an id has to be added, renamed or removed in both.
 */
const PARTS = {
  text: TextAndSurfaces,
  buttons: Buttons,
  fields: FieldsAndChoices,
  waiting: Waiting,
  floating: Floating,
  lists: Lists,
  dialogs: Dialogs,
  layout: Layout,
  words: Words,
  'cards-in-text': CardsInText,
}

/** The kit's pieces by size and state, in the window's theme and zoom. */
export const KitScreen = () => (
  <DebugPageScroller className="@container">
    <div className="gap-x-11 px-9 pt-7 @3xl:columns-2 @6xl:columns-3">
      {Object.entries(PARTS).map(([id, Part]) => (
        <DebugState id={id} key={id}>
          <Part />
        </DebugState>
      ))}
    </div>
  </DebugPageScroller>
)
