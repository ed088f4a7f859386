// Judges the source itself: browsers read broken markup in ways that a parser may not share.

const inertElements =
  'html head title meta style body header footer main section article div span p br hr h1 h2 h3 h4 h5 h6 ul ol li dl dt dd table caption colgroup col thead tbody tfoot tr th td b i u s em strong small sub sup code pre blockquote figure figcaption svg g defs desc path rect circle ellipse line polyline polygon text tspan clipPath linearGradient radialGradient stop';
const inertMarkup = new RegExp(
  String.raw`^(/?(?:${inertElements.replaceAll(' ', '|')})(?=[\s/>])|!doctype html>|\?xml version="1\.0"( encoding="utf-8")?\s*\?>)`,
  'i',
);
/** Scripts, and addresses in attributes and styles. */
const active = [
  /\bon[a-z]+\s*=/i,
  /\b(href|src|srcset|srcdoc|action|formaction|data|background|poster|ping|http-equiv)\s*=/i,
  /@import|image-set|cross-fade|\b(url|src|image)\s*(&|\((?!#))/i,
];
/** What can hide them: escapes of styles and attributes, and other encodings. */
const hiding = /\\|&#|\p{Cc}(?<![\t\n\r])|charset\s*=(?!\s*["']?utf-8)/iu;

/** Whether a page or drawing only shows something: it can neither load anything nor run a script. */
export const isInertPage = (text: string): boolean =>
  ![...active, hiding].some((pattern) => pattern.test(text)) &&
  text
    .split('<')
    .slice(1)
    .every((markup) => inertMarkup.test(markup));
