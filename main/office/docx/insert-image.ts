// Adds an inline image to a document, in a paragraph of its own.
import { randomUUID } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { escapeHtml } from '../../../contracts/escape-html.ts';
import { ownValue } from '../../../contracts/records.ts';
import { type ImageSize, readImageSize } from './image-size.ts';
import { type Parts, readParts, writeParts } from './package.ts';
import { collectParagraphs, splice, startTagPattern } from './xml.ts';

interface ImageRequest {
  imagePath: string;
  /** Tried in order. Without any, the image goes to the end of the body. */
  anchors: string[];
  widthInches: number;
  altText: string;
  align: 'left' | 'center' | 'right';
}

const maxImageMegabytes = 20;
const emuPerInch = 914_400;
const fallbackSize = { width: 1200, height: 900 };
const drawingIdCeiling = 2_000_000_000;
const mimeTypes = { png: 'image/png', jpg: 'image/jpeg', jpeg: 'image/jpeg', gif: 'image/gif' };

const documentPart = 'word/document.xml';
const contentTypesPart = '[Content_Types].xml';
const relationshipsPart = 'word/_rels/document.xml.rels';

const schemas = 'http://schemas.openxmlformats.org';
const namespaces = {
  wp: `${schemas}/drawingml/2006/wordprocessingDrawing`,
  a: `${schemas}/drawingml/2006/main`,
  pic: `${schemas}/drawingml/2006/picture`,
  r: `${schemas}/officeDocument/2006/relationships`,
};
const noRelationships = `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>
<Relationships xmlns="${schemas}/package/2006/relationships"/>`;

export async function insertImageIntoDocx(path: string, request: ImageRequest) {
  const { bytes, extension, mimeType } = await readImage(request.imagePath);
  const imageSize = readImageSize(bytes);
  const parts = await readParts(path);
  const document = requirePart(parts, documentPart);

  const target = `media/kivostrell-image-${randomUUID()}.${extension}`;
  const imagePart = `word/${target}`;
  parts.set(imagePart, bytes);
  declareContentType(parts, extension, mimeType);
  const relationshipId = addImageRelationship(parts, target);

  const paragraph = buildImageParagraph(request, imageSize ?? fallbackSize, relationshipId);
  const { xml, insertedAfterText } = insertParagraphAfterAnchor(
    declareNamespaces(document),
    paragraph,
    request.anchors,
  );
  parts.set(documentPart, Buffer.from(xml));

  const backupPath = await writeParts(path, parts, 'deflate');
  const { widthInches } = request;
  return { backupPath, imagePart, relationshipId, insertedAfterText, widthInches, imageSize };
}

export function insertParagraphAfterAnchor(xml: string, paragraph: string, anchors: string[]) {
  const paragraphs = collectParagraphs(xml);
  for (const anchor of anchors) {
    const found = paragraphs.find(({ text }) => text.includes(anchor));
    if (!found) continue;
    return { xml: splice(xml, found.end, found.end, paragraph), insertedAfterText: found.text };
  }
  if (anchors.length > 0) {
    throw new Error(`none of the requested anchor texts were found: ${anchors.join(', ')}`);
  }
  // The body's own section properties are the first ones after its last paragraph. Earlier ones end
  // a section, and later ones are a tracked change.
  const tailStart = paragraphs.at(-1)?.end ?? 0;
  const inTail = xml.slice(tailStart).search(/<w:sectPr[\s/>]|<\/w:body>/);
  if (inTail < 0) throw new Error('document.xml has no insertable body location');
  const at = tailStart + inTail;
  return { xml: splice(xml, at, at, paragraph), insertedAfterText: null };
}

async function readImage(path: string) {
  const megabytes = (await stat(path)).size / 2 ** 20;
  if (megabytes > maxImageMegabytes) {
    throw new Error(`image is too large: ${megabytes.toFixed(1)}MB (max ${maxImageMegabytes}MB)`);
  }
  const extension = extname(path).slice(1).toLowerCase();
  const mimeType = ownValue(mimeTypes, extension);
  if (!mimeType) throw new Error('only PNG, JPEG, and GIF images can be inserted into .docx files');
  return { bytes: await readFile(path), extension, mimeType };
}

function requirePart(parts: Parts, name: string): string {
  const part = parts.get(name);
  if (!part) throw new Error(`docx is missing ${name}`);
  return part.toString();
}

function declareContentType(parts: Parts, extension: string, mimeType: string): void {
  const xml = requirePart(parts, contentTypesPart);
  if (new RegExp(`\\sExtension=["']${extension}["']`, 'i').test(xml)) return;
  const entry = `<Default Extension="${extension}" ContentType="${mimeType}"/>`;
  parts.set(contentTypesPart, Buffer.from(prependChild(xml, 'Types', entry)));
}

function addImageRelationship(parts: Parts, target: string): string {
  const xml = parts.get(relationshipsPart)?.toString() ?? noRelationships;
  const numbers = [...xml.matchAll(/\sId=["']rId(\d+)["']/g)].map(([, number]) => Number(number));
  const id = `rId${Math.max(0, ...numbers) + 1}`;
  const entry = `<Relationship Id="${id}" Type="${namespaces.r}/image" Target="${target}"/>`;
  parts.set(relationshipsPart, Buffer.from(prependChild(xml, 'Relationships', entry)));
  return id;
}

function prependChild(xml: string, root: string, child: string): string {
  const pattern = startTagPattern(root);
  if (!pattern.test(xml)) throw new Error(`docx has no ${root} element`);
  return xml.replace(pattern, (tag) =>
    tag.endsWith('/>') ? `${tag.slice(0, -2)}>${child}</${root}>` : tag + child,
  );
}

function declareNamespaces(xml: string): string {
  return xml.replace(startTagPattern('w:document'), (tag) => {
    const missing = Object.entries(namespaces)
      .filter(([prefix]) => !new RegExp(`\\sxmlns:${prefix}\\s*=`).test(tag))
      .map(([prefix, name]) => ` xmlns:${prefix}="${name}"`);
    return `${tag.slice(0, -1)}${missing.join('')}>`;
  });
}

function buildImageParagraph(request: ImageRequest, size: ImageSize, relationshipId: string) {
  const { imagePath, widthInches, altText, align } = request;
  const cx = Math.round(widthInches * emuPerInch);
  const extent = `cx="${cx}" cy="${Math.round((cx * size.height) / size.width)}"`;
  const id = Math.max(1, Date.now() % drawingIdCeiling);
  const labels = `name="${escapeHtml(basename(imagePath))}" descr="${escapeHtml(altText)}"`;
  return [
    `<w:p><w:pPr><w:jc w:val="${align}"/></w:pPr><w:r><w:drawing>`,
    '<wp:inline distT="0" distB="0" distL="0" distR="0">',
    `<wp:extent ${extent}/><wp:docPr id="${id}" ${labels}/>`,
    `<a:graphic><a:graphicData uri="${namespaces.pic}"><pic:pic>`,
    `<pic:nvPicPr><pic:cNvPr id="0" ${labels}/><pic:cNvPicPr/></pic:nvPicPr>`,
    `<pic:blipFill><a:blip r:embed="${relationshipId}"/>`,
    '<a:stretch><a:fillRect/></a:stretch></pic:blipFill>',
    `<pic:spPr><a:xfrm><a:off x="0" y="0"/><a:ext ${extent}/></a:xfrm>`,
    '<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></pic:spPr>',
    '</pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>',
  ].join('');
}
