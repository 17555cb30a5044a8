import { makeCopiesLast } from './lasting-copies.ts'

makeCopiesLast()
const OWN = `https://files.localhost:47100/${'f0'.repeat(32)}/at`
const ICON = `${OWN}/site-icon/a.example?theme=dark`
const PICTURE = `${OWN}/computer-file/home/ann/a.png?version=5`

/** A reply with a link and its icon, and one with a picture of a file. */
export const Replies = () => (
  <>
    <p id="link">
      Go to <img alt="" className="select-none" src={ICON} />
      <a href="https://a.example">a</a> now
    </p>
    <p id="picture">
      <b>
        Look: <img alt="b" crossOrigin="use-credentials" src={PICTURE} />
      </b>
      <img alt="" src={ICON} />
      <span className="select-none">12:30</span> there
    </p>
    <textarea aria-label="Field" />
    <div aria-label="Editor" contentEditable role="textbox" />
  </>
)
