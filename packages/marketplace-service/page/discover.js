import { field, h, heading, muted, tile } from './dom.js';
import { request } from './service.js';
import { t, translateFamily } from './texts.js';

/** Kept, so that coming back from an app finds the same results. */
let query = '';

export async function discoverPage() {
  const listings = await request('/api/marketplace/families');
  const items = listings.items.map((one) => ({ ...one, family: translateFamily(one.family) }));
  const grid = h('div', { class: 'grid' });
  const notice = h('p', { class: 'status muted', role: 'status' });
  const search = h('input', { type: 'search', value: query, oninput: showMatches });

  function showMatches() {
    query = search.value;
    const words = query.toLowerCase().split(/\s+/);
    const matches = items.filter((listing) => {
      const { title, description = '' } = listing.family;
      const text = `${title} ${description} ${authorOf(listing)}`.toLowerCase();
      return words.every((word) => text.includes(word));
    });
    grid.replaceChildren(...matches.map(listingCard));
    notice.textContent = matches.length ? '' : t(items.length ? 'noMatch' : 'noApps');
  }

  showMatches();
  return [heading(t('headline')), field(t('search'), search), notice, grid];
}

const authorOf = ({ family, primary_variant }) =>
  primary_variant?.author_name ?? family.created_by_name ?? '';

function listingCard(listing) {
  const { family, latest_release, variant_count } = listing;
  const facts = [`v${latest_release?.version ?? '?'}`, t('by', authorOf(listing))];
  if (variant_count > 1) facts.push(t('branches', variant_count));
  const title = h('h2', { class: 'clamped' }, family.title);
  return h(
    'a',
    { class: 'card', href: `#family/${encodeURIComponent(family.family_id)}` },
    h('div', { class: 'row' }, tile(family), h('div', {}, title, muted(facts.join(' · ')))),
    family.description && h('p', { class: 'muted clamped' }, family.description),
  );
}
