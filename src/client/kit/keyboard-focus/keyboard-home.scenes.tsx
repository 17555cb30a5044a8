import { useEffect, useState } from 'react'
import { flushSync } from 'react-dom'
import '../ui/kit.css'
import { Popover, PopoverContent, PopoverTrigger } from '../ui/popover.tsx'
import { holdTyping } from '@tesselwick/desktop/page/hold-typing.ts'
import { focusReplyBox, focusScreenHome } from './screen-home.ts'
import { installKeyboardHome } from './install-keyboard-home.ts'
import { takeTypingAlong } from './use-keyboard-home.ts'

/** Like a folder's new name, which the listing and the open file both notice. */
const holdForField = () => holdTyping({ isFor: () => true, isPatient: true, onLeft: dropped })
const dropped = () => {}
Object.assign(globalThis, { focusScreenHome, holdForField })

const Composer = ({ label }: { label: string }) => (
  <div
    aria-label={label}
    className="outline-none"
    contentEditable
    data-keyboard-home="1"
    role="textbox"
    suppressContentEditableWarning
    tabIndex={0}
  />
)

/** Two screens: the first has removable rows and a text field, and the focus of the second starts on a button. */
export function Screens() {
  const [screen, setScreen] = useState('chat')
  const [rows, setRows] = useState(['One', 'Two'])
  const [presses, setPresses] = useState(0)
  useEffect(installKeyboardHome, [])
  const go = (to: string) => {
    focusScreenHome({ leaving: true })
    // Like a screen that has to be loaded first.
    setTimeout(() => setScreen(to), 80)
  }
  return (
    <>
      <header>
        <button onClick={() => setPresses(presses + 1)} type="button">
          Toolbar
        </button>
        <button aria-selected onClick={() => {}} role="tab" type="button">
          Tab
        </button>
        <button onClick={() => go('apps')} type="button">
          Apps
        </button>
        <button onClick={() => go('chat')} type="button">
          Chat
        </button>
        <output>{presses}</output>
      </header>
      <main data-app-tab-active>
        {screen === 'chat' ? (
          <>
            {rows.map((row) => (
              <input
                aria-label={row}
                key={row}
                onKeyDown={({ key }) => key === 'Delete' && setRows(rows.filter((other) => other !== row))}
              />
            ))}
            <a href="#hostel">Hostel</a>
            <Composer label="Message" />
          </>
        ) : (
          <div data-keyboard-home>
            <button type="button">Find apps</button>
          </div>
        )}
      </main>
      <aside data-composer-column>
        <button onClick={({ currentTarget }) => focusReplyBox(currentTarget)} type="button">
          Reply
        </button>
        <button type="button">Answer</button>
        <div data-slot="composer">
          <Composer label="Popped out" />
          <button type="button">Model</button>
        </div>
      </aside>
    </>
  )
}

/** Two tabs with text fields, each under its own button, a search and news beside them, and a pane with its own place for the focus. */
export function Tabs() {
  const [up, setUp] = useState('letter')
  const [isStopped, setStopped] = useState(false)
  useEffect(installKeyboardHome, [])
  const [drawn, setDrawn] = useState(['letter'])
  const [hasNewsOut, setNewsOut] = useState(false)
  const go = (to: string) => {
    flushSync(() => setUp(to))
    focusScreenHome({ leaving: true })
    // Like a screen that has to be loaded first.
    setTimeout(() => setDrawn(['letter', 'notes']), 80)
  }
  return (
    <>
      <input aria-label="Search" onKeyDown={({ key }) => key === 'Enter' && go('notes')} />
      <ul aria-label="Songs" role="listbox" tabIndex={0} />
      <Popover onOpenChange={setNewsOut} open={hasNewsOut}>
        <PopoverTrigger>News</PopoverTrigger>
        <PopoverContent>
          <button
            onClick={() => {
              setNewsOut(false)
              go('notes')
            }}
            type="button"
          >
            Read
          </button>
        </PopoverContent>
      </Popover>
      {['letter', 'notes'].map((name) => (
        <button key={name} onClick={() => go(name)} type="button">
          {name}
        </button>
      ))}
      {['letter', 'notes'].map((name) => (
        <main data-app-tab-active={up === name || undefined} data-tab-screen={name} hidden={up !== name} inert={up !== name} key={name}>
          {drawn.includes(name) && (
            <>
              <Composer label={`Reply to ${name}`} />
              <article className="outline-none" data-slot="open-file">
                <p tabIndex={-1}>Prices of {name}</p>
              </article>
              <div
                aria-label={`Words of ${name}`}
                className="outline-none"
                contentEditable
                role="textbox"
                suppressContentEditableWarning
                tabIndex={0}
              >
                Dear all
              </div>
              <section aria-label={`Task of ${name}`} className="outline-none" data-keyboard-home tabIndex={-1}>
                <button disabled={isStopped} onClick={() => setStopped(true)} type="button">
                  Stop
                </button>
              </section>
            </>
          )}
        </main>
      ))}
    </>
  )
}

/** A list of chats beside an archived one, which has no message box. */
export function Inbox() {
  const [open, setOpen] = useState('archived')
  const [drawn, setDrawn] = useState('archived')
  useEffect(installKeyboardHome, [])
  const go = (to: string) => {
    flushSync(() => setOpen(to))
    // Like a chat that has to be loaded first.
    setTimeout(() => setDrawn(to), 80)
  }
  return (
    <>
      <div data-chat-list="">
        {['tour', 'songs'].map((name) => (
          <button data-entry="" key={name} onClick={() => (name === open ? undefined : takeTypingAlong(() => go(name)))} type="button">
            {name}
          </button>
        ))}
      </div>
      <main data-app-tab-active>
        <p>Read me</p>
        {open === drawn && open !== 'archived' && <Composer key={open} label={`Reply to ${open}`} />}
      </main>
    </>
  )
}
