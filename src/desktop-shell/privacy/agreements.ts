// The legal texts. The English ones are translations of the Chinese.
import type { Locale } from '../../../contracts/texts/translator.ts';

export interface Agreement {
  label: string;
  text: string;
}

const chineseUserAgreement: Agreement = {
  label: '用户协议',
  text: `KivoStrell 用户协议
最后更新：2026 年 5 月 11 日

一、服务内容
KivoStrell 是一个本地优先的平台，用于创建和运行 AI 应用，提供应用创建、AI 对话和应用市场等功能。

二、使用规范
1. 您应遵守适用的法律法规，不得利用本产品制作或传播违法内容。
2. 您不得利用本产品侵害他人的知识产权、隐私或其他合法权益。
3. 您不得制作或发布恶意应用，不得干扰本产品及相关服务的正常运行。

三、免责声明
1. AI 生成的内容可能不准确或不完整，请在使用前自行核实。
2. 使用第三方 AI 服务时，您还应遵守该服务自身的条款。
3. 用户发布到应用市场的应用，由其发布者承担责任。

四、知识产权
1. 本产品的软件、界面和标识的知识产权归其权利人所有。
2. 您使用本产品创建的应用及内容，其权利归您所有。

五、协议变更
我们可能会修订本协议，并在应用内通知您。变更生效后继续使用本产品，即表示您接受修订后的协议。`,
};

const chinesePrivacyPolicy: Agreement = {
  label: 'KivoStrell 隐私协议',
  text: `KivoStrell 隐私协议
最后更新：2026 年 5 月 11 日

我们重视您的隐私。本协议说明 KivoStrell 收集哪些信息，如何使用和保存这些信息，以及您享有的权利。

一、我们收集的信息
1. 设备标识：用于发布者绑定和安装统计。
2. 电子邮箱：仅在您绑定邮箱时收集。
3. 应用数据：保存在您的本地设备上。
4. AI 对话：经由您配置的 AI 服务商处理，我们的服务器不存储对话内容。

二、信息的使用
1. 提供和维护产品功能。
2. 识别应用市场中的发布者。
3. 统计安装和使用情况，以改进产品。
4. 排查故障并处理您的反馈。

三、信息的存储
1. 本地数据保存在您的设备上。
2. 应用市场的数据保存在我们的服务器上。
3. API 密钥等敏感配置保存在系统的加密存储中。

四、信息的共享
除下列情形外，我们不会向第三方提供您的个人信息：
1. 已获得您的明确同意。
2. 法律法规或有权机关要求。
3. 为完成您发起的请求，向您配置的 AI 服务商发送必要的内容。

五、您的权利
1. 查看和更正您的信息。
2. 删除本地数据，或要求我们删除服务器上与您有关的数据。
3. 撤回同意并停止使用本产品。

六、未成年人保护
本产品不面向 14 周岁以下的儿童。

七、协议更新
本协议更新时，我们会在应用内通知您。

八、联系我们
如有疑问，请通过应用内的反馈功能与我们联系。`,
};

const englishUserAgreement: Agreement = {
  label: 'User Agreement',
  text: `KivoStrell User Agreement (translated from Chinese)
Last updated: 11 May 2026

I. The service
KivoStrell is a local-first platform for creating and running AI apps. It offers app creation, AI chat and an app marketplace, among other features.

II. Rules of use
1. You must obey the applicable laws and regulations, and must not use this product to make or spread illegal content.
2. You must not use this product to infringe the intellectual property, privacy or other lawful rights of others.
3. You must not make or publish malicious apps, or disrupt this product or its related services.

III. Disclaimer
1. AI-generated content may be inaccurate or incomplete. Verify it before you use it.
2. When you use a third-party AI service, you must also follow that service's own terms.
3. The publisher of an app in the marketplace is responsible for it.

IV. Intellectual property
1. The intellectual property in this product's software, interface and marks belongs to its rights holders.
2. The rights to the apps and content that you create with this product belong to you.

V. Changes
We may revise this agreement, and will notify you in the app. If you keep using this product after a change takes effect, you accept the revised agreement.`,
};

const englishPrivacyPolicy: Agreement = {
  label: 'KivoStrell Privacy Policy',
  text: `KivoStrell Privacy Policy (translated from Chinese)
Last updated: 11 May 2026

We value your privacy. This policy explains what information KivoStrell collects, how it is used and kept, and what rights you have.

I. What we collect
1. A device identifier, to bind a publisher and count installs.
2. Your email address, only if you link one.
3. App data is kept on your own device.
4. AI chats are processed by the AI provider that you configure. Our servers do not store them.

II. How it is used
1. To provide and maintain the product's features.
2. To identify publishers in the marketplace.
3. To count installs and usage, in order to improve the product.
4. To troubleshoot and handle your feedback.

III. Where it is kept
1. Local data is kept on your device.
2. Marketplace data is kept on our servers.
3. Sensitive settings such as API keys are kept in the system's encrypted storage.

IV. Sharing
We give your personal information to third parties only:
1. With your explicit consent.
2. When laws, regulations or a competent authority require it.
3. To send the AI provider that you configure what is needed for a request of yours.

V. Your rights
1. To view and correct your information.
2. To delete local data, or ask us to delete the data about you on our servers.
3. To withdraw your consent and stop using this product.

VI. Minors
This product is not intended for children under 14.

VII. Updates
We will notify you in the app when this policy is updated.

VIII. Contact
If you have questions, contact us through the feedback feature in the app.`,
};

type Translations = Record<Locale, Agreement>;

export const userAgreement: Translations = { en: englishUserAgreement, zh: chineseUserAgreement };
export const privacyPolicy: Translations = { en: englishPrivacyPolicy, zh: chinesePrivacyPolicy };
