/*
 * Holds the icons a project can have, in labelled sections, and finds them by stored name or by
 * typed search. The sections are built once, when the module loads, and flattened into one list
 * that both lookups read. A search splits the query into words, drops the icons that fail on one
 * of them, then scores and sorts the rest. Filtering compares the words as typed, while scoring
 * compares them without their endings, so an ending can change an icon's rank but never whether it
 * is found.
 */
import {
  Apple,
  Baby,
  Banknote,
  Bike,
  Bird,
  Book,
  Bot,
  Box,
  Briefcase,
  Brush,
  Bug,
  Building,
  Bus,
  Cake,
  Calculator,
  Calendar,
  Camera,
  Car,
  Cat,
  ChartLine,
  Clapperboard,
  Cloud,
  Code,
  Coffee,
  Compass,
  Construction,
  Cpu,
  Database,
  Dog,
  Dumbbell,
  FileText,
  Film,
  Flag,
  FlaskConical,
  Flower,
  Folder,
  Gamepad2,
  Gavel,
  Gem,
  Gift,
  Globe,
  GraduationCap,
  Hammer,
  Handshake,
  Heart,
  House,
  Image,
  Key,
  Languages,
  Laptop,
  Leaf,
  Library,
  Lightbulb,
  Mail,
  Map,
  Megaphone,
  MessageCircle,
  Mic,
  Microscope,
  Mountain,
  Music,
  Newspaper,
  Package,
  Palette,
  PartyPopper,
  PenLine,
  Phone,
  PiggyBank,
  Plane,
  Plug,
  Presentation,
  Receipt,
  Rocket,
  Ruler,
  Scale,
  Scissors,
  Shield,
  Ship,
  Shirt,
  ShoppingCart,
  Sprout,
  Star,
  Stethoscope,
  Store,
  Sun,
  Target,
  Tent,
  Ticket,
  TrainFront,
  TreePine,
  Trophy,
  Truck,
  Users,
  Utensils,
  Wallet,
  Wrench,
  type LucideIcon,
} from 'lucide-react'

/** An icon for projects. A project stores its name, and a search finds it by its words. */
export type ProjectIcon = { name: string; icon: LucideIcon; words: readonly string[] }

/**
 * The parts of the name become search words too: "shopping-cart" with "groceries buying order"
 * gives shopping, cart, groceries, buying and order. Write names and words in lower case, because
 * the query is lowercased and the comparison is case-sensitive. Put exactly one space between
 * words, since the split would turn a second one into an empty word.
 */
const icon = (name: string, drawn: LucideIcon, words: string): ProjectIcon => ({
  name,
  icon: drawn,
  words: [...name.split('-'), ...words.split(' ')],
})

/** All icons, grouped by topic. */
export const PROJECT_ICON_SECTIONS: readonly { label: string; icons: readonly ProjectIcon[] }[] = [
  {
    label: 'Work',
    icons: [
      icon('folder', Folder, 'files general project'),
      icon('briefcase', Briefcase, 'work business job client office'),
      icon('target', Target, 'goal plan aim strategy'),
      icon('rocket', Rocket, 'launch start product release'),
      icon('lightbulb', Lightbulb, 'idea thinking invention'),
      icon('star', Star, 'favourite favorite important'),
      icon('flag', Flag, 'milestone country'),
      icon('calendar', Calendar, 'event date schedule planning'),
      icon('users', Users, 'team people group hiring meeting'),
      icon('handshake', Handshake, 'partner deal sales agreement'),
      icon('chart', ChartLine, 'report analysis statistics growth finance'),
      icon('presentation', Presentation, 'slides talk pitch deck'),
      icon('megaphone', Megaphone, 'marketing campaign announcement advertising'),
      icon('store', Store, 'shop retail business'),
      icon('shopping-cart', ShoppingCart, 'groceries buying order'),
      icon('package', Package, 'parcel delivery shipping product'),
      icon('truck', Truck, 'delivery moving logistics transport'),
      icon('box', Box, 'storage inventory'),
    ],
  },
  {
    label: 'Money and law',
    icons: [
      icon('banknote', Banknote, 'money cash salary budget'),
      icon('wallet', Wallet, 'money expenses budget'),
      icon('piggy-bank', PiggyBank, 'savings money'),
      icon('receipt', Receipt, 'invoice tax bill accounting'),
      icon('calculator', Calculator, 'maths math numbers accounting'),
      icon('scale', Scale, 'law legal justice balance'),
      icon('gavel', Gavel, 'law court legal auction'),
      icon('shield', Shield, 'security insurance safety'),
      icon('key', Key, 'password access rent'),
    ],
  },
  {
    label: 'Computers',
    icons: [
      icon('code', Code, 'software programming development'),
      icon('laptop', Laptop, 'computer work'),
      icon('cpu', Cpu, 'hardware chip electronics'),
      icon('database', Database, 'data storage server'),
      icon('cloud', Cloud, 'weather hosting server'),
      icon('bug', Bug, 'testing insect issue'),
      icon('bot', Bot, 'robot automation assistant'),
      icon('plug', Plug, 'power integration electricity'),
      icon('globe', Globe, 'web website world internet'),
      icon('mail', Mail, 'email letter newsletter'),
      icon('message', MessageCircle, 'chat support conversation'),
      icon('phone', Phone, 'call contact'),
    ],
  },
  {
    label: 'Study and writing',
    icons: [
      icon('book', Book, 'reading novel study'),
      icon('library', Library, 'books archive research'),
      icon('graduation', GraduationCap, 'school university study course thesis'),
      icon('languages', Languages, 'translation language learning'),
      icon('flask', FlaskConical, 'science chemistry experiment laboratory'),
      icon('microscope', Microscope, 'science biology research laboratory'),
      icon('file', FileText, 'document paper notes contract'),
      icon('pen', PenLine, 'writing blog draft'),
      icon('newspaper', Newspaper, 'news article press'),
    ],
  },
  {
    label: 'Making',
    icons: [
      icon('palette', Palette, 'design colour color art painting'),
      icon('brush', Brush, 'art painting decorating'),
      icon('ruler', Ruler, 'measure architecture drawing'),
      icon('scissors', Scissors, 'crafts hair sewing'),
      icon('image', Image, 'photo picture'),
      icon('camera', Camera, 'photo photography'),
      icon('hammer', Hammer, 'repair building tools'),
      icon('wrench', Wrench, 'repair maintenance tools'),
      icon('construction', Construction, 'building site renovation'),
    ],
  },
  {
    label: 'Sound and stage',
    icons: [
      icon('music', Music, 'song band concert'),
      icon('microphone', Mic, 'podcast recording voice'),
      icon('film', Film, 'video movie cinema'),
      icon('clapperboard', Clapperboard, 'video production movie'),
      icon('gamepad', Gamepad2, 'game games play'),
      icon('ticket', Ticket, 'event concert theatre'),
      icon('party', PartyPopper, 'celebration birthday event'),
    ],
  },
  {
    label: 'On the way',
    icons: [
      icon('plane', Plane, 'travel flight holiday trip'),
      icon('train', TrainFront, 'travel railway commuting'),
      icon('car', Car, 'driving vehicle'),
      icon('bus', Bus, 'transport school'),
      icon('bike', Bike, 'cycling bicycle sport'),
      icon('ship', Ship, 'boat sailing cruise'),
      icon('tent', Tent, 'camping festival'),
      icon('compass', Compass, 'adventure exploring direction'),
      icon('map', Map, 'travel route trip'),
    ],
  },
  {
    label: 'Home and people',
    icons: [
      icon('house', House, 'home family living'),
      icon('building', Building, 'office property company'),
      icon('heart', Heart, 'health love wedding charity'),
      icon('baby', Baby, 'child family'),
      icon('dog', Dog, 'pet animal'),
      icon('cat', Cat, 'pet animal'),
      icon('bird', Bird, 'animal nature'),
      icon('cake', Cake, 'birthday baking'),
      icon('gift', Gift, 'present birthday'),
      icon('utensils', Utensils, 'food cooking recipes restaurant'),
      icon('coffee', Coffee, 'cafe break'),
      icon('apple', Apple, 'fruit food nutrition'),
      icon('shirt', Shirt, 'clothes fashion'),
      icon('gem', Gem, 'jewellery luxury'),
    ],
  },
  {
    label: 'Body and nature',
    icons: [
      icon('stethoscope', Stethoscope, 'doctor health medical'),
      icon('dumbbell', Dumbbell, 'fitness sport training gym'),
      icon('trophy', Trophy, 'sport competition prize winning'),
      icon('leaf', Leaf, 'nature environment plant'),
      icon('flower', Flower, 'garden plant'),
      icon('sprout', Sprout, 'garden growing plant farm'),
      icon('tree', TreePine, 'forest nature christmas'),
      icon('mountain', Mountain, 'hiking climbing nature'),
      icon('sun', Sun, 'summer weather holiday energy'),
    ],
  },
]
/**
 * Keeps the order of the sections, which decides between icons that match a search equally well.
 * Names must be unique across all sections, because the lookup by name takes the first hit and
 * would never reach a second icon.
 */
export const PROJECT_ICONS: readonly ProjectIcon[] = PROJECT_ICON_SECTIONS.flatMap(({ icons }) => icons)

/** Returns the icon for a project's stored name, or undefined if this build doesn't have it. */
export const projectIcon = (name: string | undefined): ProjectIcon | undefined => PROJECT_ICONS.find((icon) => icon.name === name)

/** Returns the icons that match a search, best first. Each typed word must be the beginning of one of the icon's words. */
export function searchProjectIcons(query: string): ProjectIcon[] {
  // Both the filter and the score use this one list, so case and punctuation are gone before
  // anything is compared.
  const typed = wordsOf(query)
  // Without this, a blank query would return every icon, because `every` is true for an empty
  // list.
  if (!typed.length) return []
  // All typed words must match, but each may match a different word of the icon: "Travel pla"
  // finds the plane through "travel" and "plane", while the train has nothing that begins with
  // "pla". Endings count here, so "travels" finds nothing. The sort is stable and works on a new
  // array, so equal scores stay in list order and the shared list isn't changed.
  return PROJECT_ICONS.filter(({ words }) => typed.every((word) => words.some((own) => own.startsWith(word))))
    .map((found) => ({ found, fit: fit(found, typed) }))
    .toSorted((one, other) => other.fit - one.fit)
    .map(({ found }) => found)
}

/**
 * Takes runs of letters and digits in any script, so "piggy-bank" becomes two words, just as the
 * icon's name does. `match` gives null when there are none, as for " - ", and the fallback turns
 * that into an empty list.
 */
const wordsOf = (query: string) => query.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []

/** Returns how well an icon matches the words. */
function fit({ words }: Pick<ProjectIcon, 'words'>, asked: readonly string[]): number {
  // Endings are removed on both sides so that forms of a word count as equal: "game" and "games"
  // both become "gam". At least three characters must stay in front of the ending, so "bus" keeps
  // its s.
  const stems = words.map(stem)
  // Each typed word adds the score of its best counterpart, so an icon gains nothing from several
  // similar words. For "travel pla" the plane gets 3 for "travel" and 1 for "pla", which begins
  // "plan", the stem of "plane": 4 in all. An icon has at least the word from its name, so
  // `Math.max` never runs on an empty list.
  return asked.map(stem).reduce((sum, word) => sum + Math.max(...stems.map((one) => fitOf(word, one))), 0)
}

/**
 * An equal stem counts more than a mere beginning. "car" gives the car 3 and the shopping cart 1,
 * so the car comes first although its section is further down. Beginnings shorter than three
 * letters score 0, which leaves those results in list order. A 0 doesn't remove an icon, since the
 * filter has already decided that.
 */
const fitOf = (typed: string, own: string) => (typed === own ? 3 : typed.length >= 3 && own.startsWith(typed) ? 1 : 0)

/** Removes a word's grammatical ending. Short words stay whole. */
const stem = (word: string) => word.replace(/(?<=.{3})(?:ings?|ies|es|s|e|y)$/, '')
