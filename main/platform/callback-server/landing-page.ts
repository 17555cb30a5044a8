/*
 * Turns the outcome of a sign-in into a complete HTML page. The kind of the outcome decides the
 * title, heading and picture, which are then placed in a card and wrapped in a document that links
 * the icon and stylesheet. Markup is composed with a template tag: its own results are inserted
 * unchanged, while plain strings are escaped, so names and email addresses can be passed in as
 * they are.
 */
import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import { TESSELWICK_MARK_PATH } from '../../../src/shared/app-mark.ts'
import type { LandingPage } from '../sign-in/callbacks.ts'
import { LANDING_PATHS } from './landing-paths.ts'

/**
 * Derived from the outcomes that carry a service, so it follows any change to them.
 */
type Service = Extract<LandingPage, { service: unknown }>['service']
type Drawn = {
  title: string
  heading: string
  below?: string
  picture: Html
  account?: Html
  /** Whether this is a success, for which the mark is animated. */
  arrives?: boolean
  reference?: string
}

/** The complete HTML page that a browser shows after a sign-in. */
export function renderOutcome(page: LandingPage): string {
  const { account, arrives, below, heading, picture, reference, title } = draw(page)
  // There is nothing left to open once the app has come forward or when the outcome is marked as
  // in the app, so the button gives way to a closing note.
  const isLast = page.kind === 'opened' || page.isInApp
  return documentOf(
    title,
    html`<main${arrives ? html` class="arrives"` : ''}>
      <div class="picture">${picture}</div>
      <h1>${heading}</h1>
      ${below ? html`<p>${below}</p>` : ''}${account ?? ''}${reference ? html`<p class="reference">Reference ${reference}</p>` : ''}
      ${isLast ? html`<p>You can close this tab.</p>` : html`<a class="button" href="${LANDING_PATHS.open}">Open ${APP_NAME}</a>`}
    </main>`,
  )
}

/** A page with links to all landing pages, for developers. */
export function renderIndex(links: readonly { label: string; address: string }[]): string {
  return documentOf(
    'Auth Page Preview',
    html`<main>
      <h1>Auth Page States</h1>
      <p>Preview each page the browser lands on after a sign-in.</p>
      ${links.map(({ address, label }) => html`<a class="button secondary" href="${address}">${label}</a>`)}
    </main>`,
  )
}

/**
 * There is no default case: under strict null checks, a new kind of page without a case here fails
 * to compile.
 */
function draw(page: LandingPage): Drawn {
  switch (page.kind) {
    case 'signed-in':
      return { title: 'Signed in', heading: "You're signed in", picture: appMark, account: accountChip(page), arrives: true }
    case 'connected': {
      const heading = `${page.service.name} is connected`
      const picture = html`${serviceMark(page.service)}${appMark}`
      return { title: `${page.service.name} connected`, heading, picture, account: accountChip(page), arrives: true }
    }
    case 'declined': {
      const usual = page.signIn ? 'There was a problem signing in' : `There was a problem connecting to ${page.service.name}`
      // Without a usable mark the result is an empty string, so the app's own mark is dimmed
      // instead.
      const picture = html`<span class="dimmed">${serviceMark(page.service) || appMark}</span>`
      // An empty headline counts as none and gives the usual sentence.
      return { title: page.signIn ? 'Sign-in canceled' : 'Not connected', heading: page.headline || usual, picture }
    }
    case 'opened': {
      const heading = `${APP_NAME} is open`
      return { title: heading, heading, picture: appMark, arrives: true }
    }
    case 'expired':
      return { title: 'Link expired', heading: 'This sign-in link expired', picture: clock }
    case 'sign-up-refused':
      return {
        title: 'Sign-up closed',
        heading: `${APP_NAME} isn't open to new accounts yet`,
        below: 'You can still use your own ChatGPT, Claude or Grok plan.',
        picture: warning,
      }
    case 'failed': {
      const heading = page.connecting ? `There was a problem connecting to ${page.connecting}` : 'There was a problem signing in'
      return { title: 'Sign-in failed', heading, picture: warning, reference: page.reference }
    }
  }
}

function accountChip({ email, service }: { email?: string; service: Service }): Html | undefined {
  return email ? html`<p class="account">${serviceMark(service)}<span>${email}</span><span>${service.name}</span></p>` : undefined
}

/** The service's picture is embedded as data, so that the page makes no requests. */
const serviceMark = ({ mark }: Service): Html | '' =>
  mark && /^data:image\/(?:png|jpeg|webp|gif|svg\+xml)[;,]/.test(mark) ? html`<img alt="" src="${mark}" />` : ''

function documentOf(title: string, body: Html): string {
  return String(
    html`<!doctype html>
      <html lang="en">
        <head>
          <meta charset="utf-8" />
          <meta name="viewport" content="width=device-width" />
          <title>${title}</title>
          <link rel="icon" href="${LANDING_PATHS.icon}" />
          <link rel="stylesheet" href="${LANDING_PATHS.style}" />
        </head>
        <body>
          ${body}
        </body>
      </html> `,
  )
}

/** Markup written by the app. Everything else in a page is text and gets escaped. */
class Html {
  readonly #markup: string
  constructor(markup: string) {
    this.#markup = markup
  }
  /**
   * String() calls this, both for a single piece of markup and for the pieces of a list.
   */
  toString = () => this.#markup
}
type Value = string | Html | undefined | readonly Html[]

/**
 * The reduce has no initial value, so it starts with the first part and index 1, and values[index
 * - 1] is the value that stands before the current part. For example, <p>${'a & b'}</p> has the
 * parts <p> and </p>, and becomes <p>a &amp; b</p>.
 */
function html(parts: TemplateStringsArray, ...values: Value[]): Html {
  const written = (value: Value): string => {
    if (value instanceof Html) return String(value)
    // The remaining objects are lists of markup, joined without the commas that String() would put
    // between them. Undefined becomes no text at all, not the word.
    return typeof value === 'object' ? value.map(String).join('') : escaped(value ?? '')
  }
  return new Html(parts.reduce((markup, part, index) => markup + written(values[index - 1]) + part))
}
const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }
/**
 * A single pass, so the ampersands of inserted entities aren't escaped again. Quotes are covered
 * because values also go into attributes, which must therefore stay quoted in the templates.
 */
const escaped = (text: string) => text.replace(/[&<>"']/g, (letter) => ENTITIES[letter])

/**
 * Built while the module loads, so the pictures have to stay below the class and constants they
 * use.
 */
const appMark = html`<svg class="app" viewBox="0 0 72 72" aria-hidden="true"><path d="${TESSELWICK_MARK_PATH}" /></svg>`
const clock = html`<svg class="line" viewBox="0 0 24 24" aria-hidden="true">
  <circle cx="12" cy="13" r="8" />
  <path d="M12 9v4l2.5 2M9.5 2h5" />
</svg>`
const warning = html`<svg class="line" viewBox="0 0 24 24" aria-hidden="true"><path d="M12 4 2.8 20h18.4ZM12 10v4.5M12 17.2v.1" /></svg>`
