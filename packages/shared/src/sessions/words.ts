// The words for session ids. A word that is listed twice is chosen twice as often.

export const ADJECTIVES: readonly string[] = [
  // Nature and weather
  'bright sunny misty frosty breezy snowy rainy dewy starry stormy balmy cloudy windy leafy mossy icy arctic tidal',
  'alpine fresh',
  // Colours
  'amber azure copper coral jade pearl ruby silver golden violet',
  // Qualities
  'bold brave calm keen kind wise gentle honest loyal merry noble patient polite proud quiet sincere steady witty apt',
  'prime',
  // Size and shape
  'tall wide slim round broad tiny vast curved compact slender',
  // Texture and feel
  'smooth soft silky velvet crisp warm cool woolly polished plain',
  // Energy and motion
  'nimble swift brisk lively agile quick rapid spry active dancing',
  // Time and state
  'early fresh prime ready new young ancient awake timely modern',
  // Virtues
  'lucid apt clever hopeful grand lucky happy able vivid worthy',
].flatMap((words) => words.split(' '));

/**
 * Each string is split on its own, so the last word of a line needs no space after it. Words are
 * separated by exactly one space: `split(' ')` turns a double space, or one at the start or end of
 * a string, into an empty word, which could then be chosen like any other. The groups have no
 * effect on the result, because `flatMap` joins them into one flat list. "grove" stands under both
 * landscape and plants, so it has two entries and twice the chance of a word listed once. Some
 * words, such as "amber", "copper" and "ruby", are also in `ADJECTIVES`, so the two lists are not
 * disjoint.
 */
export const NOUNS: readonly string[] = [
  // Landscape
  'canyon harbor valley meadow ridge plain mesa summit cliff dune glade grove hill island moor orchard pasture plateau',
  'prairie ravine savanna slope steppe terrace trail tundra upland vale volcano field forest garden gorge heath hollow',
  'isthmus knoll ledge lowland mountain oasis pass path peak crag bluff butte headland hillside woodland',
  // Sky and space
  'aurora comet star moon planet orbit nebula galaxy meteor eclipse horizon zenith cloud rainbow sunrise sunset',
  'twilight dawn dusk zephyr breeze thunder equinox solstice cosmos quasar pulsar asteroid crescent corona',
  // Animals
  'otter heron badger beaver bison camel crane deer dolphin eagle falcon finch fox gazelle gecko hare hawk hedgehog',
  'ibex jaguar kestrel koala lark lemur lynx marmot marten moose osprey owl panda panther pelican penguin plover',
  'puffin raven robin seal sparrow',
  // Plants
  'cedar willow acorn alder aspen bamboo birch blossom bramble clover cypress daisy elm fern ginkgo grove hazel heather',
  'holly hyacinth iris ivy jasmine juniper larch laurel lavender lilac lily linden lotus magnolia maple mimosa oak',
  'olive orchid peony pine poppy',
  // Elements and materials
  'cobalt quartz amber copper jade pearl ruby silver agate amethyst basalt beryl brass bronze chalk clay crystal',
  'diamond emerald flint garnet glass gold granite iron ivory linen marble nickel obsidian onyx opal paper porcelain',
  'sapphire slate steel tin topaz zinc',
  // Waters
  'brook tide coral bay cascade cove creek delta fjord fountain geyser lagoon lake ocean pond rapids reef river spring',
  'waterfall',
].flatMap((words) => words.split(' '));
