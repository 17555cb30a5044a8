/*
 * Gathers the kit's sections into one tab and the spinner into another, and hands both to the
 * tabbed page.
 */
import { TabbedPage } from '../../tabbed-page.tsx'
import { CardsInText } from './cards-in-text.tsx'
import { Buttons, FieldsAndChoices, TextAndSurfaces } from './controls.tsx'
import { Dialogs, Layout } from './dialogs.tsx'
import { SpinnerTab } from './spinner-tab.tsx'
import { Floating, Lists, Waiting } from './surfaces.tsx'

/**
 * The columns follow the container's width. They fill from top to bottom, so neighbours here stand
 * below each other.
 */
const FormElementsTab = () => (
  <div className="gap-x-11 @3xl:columns-2 @6xl:columns-3">
    <TextAndSurfaces />
    <Buttons />
    <FieldsAndChoices />
    <Waiting />
    <Floating />
    <Lists />
    <Dialogs />
    <Layout />
    <CardsInText />
  </div>
)

const TABS = { pieces: FormElementsTab, spinner: SpinnerTab }

/** The kit's pieces by size and state, in the window's theme and zoom. */
export const ControlsScreen = () => <TabbedPage pageId="controls" tabs={TABS} />
