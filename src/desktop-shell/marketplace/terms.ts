import type { Locale } from '../../../contracts/texts/translator.ts';

export const MARKETPLACE_TERMS: Record<Locale, string> = {
  en: `1. What KivoHub is
KivoHub is an open place where users show and obtain apps. These apps are uploaded by other developers and users, not by KivoStrell, and KivoStrell takes no responsibility for them.

2. Open-source projects and content of other parties
(a) An app may contain or be based on open-source projects, whose licences continue to apply.
(b) Publishers must name the sources of their apps and keep to those licences.
(c) If an app infringes your rights, report it to the operator of the marketplace service.
(d) Outside services that an app uses have terms and privacy policies of their own.

3. Security and quality
(a) Apps may pass basic automatic scans. These do not guarantee that an app is safe, correct or fit for a purpose.
(b) Judge for yourself whether to allow sensitive capabilities, such as access to files, the network, devices or programs.
(c) Read an app's permissions before you install it.

4. Limits of liability
(a) KivoHub and its apps are provided as they are, without any warranty.
(b) As far as the law allows, KivoStrell is not liable for lost data, damaged devices or other harm caused by an app.
(c) Disputes about an app are between you and its publisher.

5. Intellectual property
(a) Publishers keep the rights to their apps, and confirm that they may publish them.
(b) Use, change and pass on an app only as its licence allows.
(c) An app is removed when a valid notice of infringement is received.

6. Your responsibility
(a) By installing an app you accept the risks of using it.
(b) Do not use KivoHub to spread unlawful, harmful or infringing content.
(c) Report apps that you find to be malicious or unlawful.

7. Changes to this disclaimer
This disclaimer may change. By continuing to use KivoHub after a change, you accept the changed text.`,

  zh: `一、Kivo集市的性质
Kivo集市是供用户展示和获取应用的开放平台。其中的应用由其他开发者和用户上传，并非由 KivoStrell 提供，KivoStrell 不对这些应用承担责任。

二、开源项目与第三方内容
1. 应用可能包含或基于开源项目，相应的开源许可证继续适用。
2. 发布者应注明应用的来源，并遵守相应的许可证。
3. 如有应用侵犯你的权利，请向市场服务的运营方举报。
4. 应用所使用的外部服务适用其各自的条款和隐私政策。

三、安全与质量
1. 应用可能经过基础的自动扫描，但这不保证其安全、正确或适合特定用途。
2. 是否允许访问文件、网络、设备或程序等敏感能力，请自行判断。
3. 安装前请阅读应用申请的权限。

四、责任限制
1. Kivo集市及其中的应用均按现状提供，不附带任何保证。
2. 在法律允许的范围内，KivoStrell 不对应用造成的数据丢失、设备损坏或其他损害承担责任。
3. 因应用产生的纠纷由你与发布者自行解决。

五、知识产权
1. 发布者保留其应用的权利，并确认有权发布该应用。
2. 请仅在应用许可证允许的范围内使用、修改和传播应用。
3. 收到有效的侵权通知后，相关应用将被下架。

六、用户责任
1. 安装应用即表示你接受使用该应用的风险。
2. 不得利用Kivo集市传播违法、有害或侵权内容。
3. 发现恶意或违法应用时，请及时举报。

七、声明的变更
本声明可能会变更。变更后继续使用Kivo集市，即表示你接受变更后的内容。`,
};
